/**
 * The engine's history begins anew when a tab wakes or is restored. A page's own "Back" would then do nothing, although the browser's leads to
 * the page before.
 */
import { STEP_BEYOND } from '../../shared/page-questions.ts';
import type { PageHost } from '../../shared/quib-host.ts';
import { standIn } from '../stand-in.ts';

export function reachEarlierPages(host: PageHost): void {
  if (top !== window) return;
  const { navigation } = window;
  const { prototype } = History;
  const step = (by: number) => {
    if (by === -1 ? !navigation.canGoBack : by === 1 && !navigation.canGoForward)
      host.send(STEP_BEYOND, by, history.length);
  };
  standIn(
    prototype,
    'back',
    (engine) =>
      function () {
        engine.call(this);
        step(-1);
      },
  );
  standIn(
    prototype,
    'forward',
    (engine) =>
      function () {
        engine.call(this);
        step(1);
      },
  );
  standIn(
    prototype,
    'go',
    (engine) =>
      function (...given) {
        engine.apply(this, given);
        step(Number(given[0]));
      },
  );
}
