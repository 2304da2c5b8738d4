/**
 * After a tab has slept or was restored, the engine knows only the page it shows. "Back" buttons that pages have themselves would do nothing
 * then, so the browser goes back for them.
 */
import { GO_BACK } from '../../shared/page-questions.ts';
import type { PageHost } from '../../shared/quib-host.ts';
import { standIn } from '../stand-in.ts';

export function offerBack(host: PageHost): void {
  if (window.top !== window) return;
  const { navigation } = window;
  const tell = (by: unknown) => Number(by) === -1 && !navigation.canGoBack && host.send(GO_BACK);
  const { prototype } = History;
  standIn(
    prototype,
    'back',
    (engine) =>
      function () {
        tell(-1);
        engine.call(this);
      },
  );
  standIn(
    prototype,
    'go',
    (engine) =>
      function (by) {
        tell(by);
        engine.call(this, by);
      },
  );
}
