/** Between the world that sees the elements' events and the main process. */
import { GUEST_PORT } from '../../shared/guest-wire.ts';
import { type PageScripts, SMALL_WINDOW } from '../../shared/page-scripts.ts';
import '../../shared/quib-host.ts';

const run: PageScripts['page-window-wishes'] = () => {
  document.addEventListener('wish', (event) =>
    quibHost.send(SMALL_WINDOW, 'new-window', ...JSON.parse((event as CustomEvent<string>).detail)),
  );
  quibHost.on(GUEST_PORT, (event, _token, payload) => {
    if (event === 'command') document.dispatchEvent(new CustomEvent('order', { detail: JSON.stringify(payload) }));
  });
};
export default run;
