/** Between the world that sees the elements' events and the main process. */
import { GUEST_PORT } from '../../shared/guest-wire.ts';
import { passedOn } from '../../shared/page-key.ts';
import { type PageScripts, SMALL_WINDOW } from '../../shared/page-scripts.ts';
import { sharedTime } from '../../shared/press-time.ts';
import '../../shared/quib-host.ts';

const run: PageScripts['page-window-wishes'] = () => {
  document.addEventListener('wish', (event) =>
    quibHost.send(SMALL_WINDOW, 'wish', JSON.parse((event as CustomEvent<string>).detail)),
  );
  quibHost.on(GUEST_PORT, (event, token, payload) => {
    if (event !== 'command') return;
    const [, command, value] = payload as unknown[];
    document.dispatchEvent(new CustomEvent('order', { detail: JSON.stringify({ name: token, command, value }) }));
  });
  // The page does not have the focus yet, or the user has clicked outside it.
  addEventListener(
    'keydown',
    (event) => {
      const key = passedOn(event);
      if (!key || (event.target as Element).matches?.('button')) return;
      event.preventDefault();
      quibHost.send(SMALL_WINDOW, 'typed', { key, time: sharedTime(event.timeStamp) });
    },
    true,
  );
};
export default run;
