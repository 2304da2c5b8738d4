/**
 * Runs beside `quibHost` in the document of a shell window: hands the guest elements a port of their own to the main
 * process, and reports what the engine does not tell about the window around the page. Sent as text, like `installHost`.
 */

export const GUEST_CHANNEL = 'quib:guests';
export const WINDOW_CHANNEL = 'quib:window';

export const shellScript = (): string => `(${serveShell})(${JSON.stringify(GUEST_CHANNEL)}, ${JSON.stringify(WINDOW_CHANNEL)});`;

// biome-ignore-start lint/suspicious/noExplicitAny: page globals are unknown here
function serveShell(guests: string, windows: string): void {
  const page = globalThis as any;
  const host = page.quibHost;
  page.addEventListener('message', function take(event: any) {
    const port = event.ports[0];
    if (event.source !== page || event.data !== guests || !port) return;
    event.stopImmediatePropagation();
    page.removeEventListener('message', take, true);
    port.onmessage = (message: any) => host.send(guests, ...message.data);
    host.on(guests, (...message: unknown[]) => port.postMessage(message));
  }, true);

  const tell = () => host.send(windows, {
    visible: page.document.visibilityState === 'visible', x: page.screenX, y: page.screenY,
    width: page.outerWidth, height: page.outerHeight, innerWidth: page.innerWidth, innerHeight: page.innerHeight,
  });
  page.addEventListener('resize', tell);
  page.document.addEventListener('visibilitychange', tell);
  // Nothing announces that a window was moved.
  let place = '';
  page.setInterval(() => {
    const now = `${page.screenX},${page.screenY}`;
    if (now !== place) tell();
    place = now;
  }, 500);

  // The engine draws the window's edge in the colour that the document names.
  const edge = page.document.createElement('meta');
  edge.name = 'theme-color';
  const paint = () => { edge.content = page.getComputedStyle(page.document.documentElement).getPropertyValue('--bg'); };
  page.addEventListener('load', () => {
    page.document.head.append(edge);
    paint();
    new page.MutationObserver(paint).observe(page.document.documentElement, { attributes: true, attributeFilter: ['data-theme'] });
  });
}
// biome-ignore-end lint/suspicious/noExplicitAny: see above
