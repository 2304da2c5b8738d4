/**
 * Runs beside `quibHost` in the document of a shell window: hands the guest elements a port of their own to the main
 * process, and says when the window around the page may have changed, which the engine does not. Sent as text, like `installHost`.
 */
import { GUEST_PORT } from '../../shared/guest-wire.ts';

export const WINDOW_CHANNEL = 'quib:window';

export const shellScript = (): string =>
  `(${serveShell})(${JSON.stringify(GUEST_PORT)}, ${JSON.stringify(WINDOW_CHANNEL)});`;

// biome-ignore-start lint/suspicious/noExplicitAny: page globals are unknown here
function serveShell(guests: string, windows: string): void {
  const page = globalThis as any;
  const host = page.quibHost;
  page.addEventListener(
    'message',
    function take(event: any) {
      const port = event.ports[0];
      if (event.source !== page || event.data !== guests || !port) return;
      event.stopImmediatePropagation();
      page.removeEventListener('message', take, true);
      port.onmessage = (message: any) => host.send(guests, ...message.data);
      host.on(guests, (...message: unknown[]) => port.postMessage(message));
    },
    true,
  );

  const tell = () => host.send(windows);
  page.addEventListener('resize', tell);
  page.document.addEventListener('visibilitychange', tell);
  // Nothing announces that a window was moved. Whoever moves it has the pointer on its title row or beside it, so that is
  // when to look, and for a while after; a window that is left alone costs nothing.
  const LOOKS = 20;
  let place = '';
  let looks = 0;
  const look = () => {
    const now = `${page.screenX},${page.screenY}`;
    if (now !== place) {
      place = now;
      looks = LOOKS;
      tell();
    }
    if (--looks > 0) page.setTimeout(look, 500);
  };
  const watch = () => {
    if (looks <= 0) page.setTimeout(look, 500);
    looks = LOOKS;
  };
  watch();
  for (const event of ['focus', 'blur', 'mouseover', 'mouseout']) {
    page.addEventListener(
      event,
      ({ relatedTarget }: any) => {
        if (!relatedTarget) watch();
      },
      { passive: true },
    );
  }

  // The engine draws the window's edge in the colour that the document names.
  const edge = page.document.createElement('meta');
  edge.name = 'theme-color';
  const paint = () => {
    edge.content = page.getComputedStyle(page.document.documentElement).getPropertyValue('--bg');
  };
  page.addEventListener('load', () => {
    page.document.head.append(edge);
    paint();
    new page.MutationObserver(paint).observe(page.document.documentElement, {
      attributes: true,
      attributeFilter: ['data-theme'],
    });
  });
}
// biome-ignore-end lint/suspicious/noExplicitAny: see above
