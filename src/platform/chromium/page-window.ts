/** A window that shows one web page below its title row, in the storage of a session: the sign-in page. */
import { GUEST_NAME, GUEST_PORT } from '../../shared/guest-wire.ts';
import { prepareSmall } from './small-window.ts';
import type { Launch } from './windows.ts';

export type PageWindowOptions = { title: string; url: string; width: number; height: number };

/** The page arrives like any guest; `token` is the name by which it is known then. */
export function preparePage(
  { title, url, width, height }: PageWindowOptions,
  partition: string,
  theme: 'light' | 'dark',
): { launch: Launch; token: string } {
  const token = GUEST_NAME + crypto.randomUUID();
  const small = prepareSmall(
    { title, width, height, body: '', style: STYLE, script: `(${relay})(send, ${JSON.stringify(GUEST_PORT)});` },
    theme,
  );
  return {
    token,
    launch: {
      path: small.path,
      prepare(send) {
        small.prepare(send);
        // In the page's own world, the only one that sees what the element's events carry.
        send('Page.addScriptToEvaluateOnNewDocument', {
          source: `(${showPage})(${JSON.stringify({ token, url, partition })});`,
        });
      },
    },
  };
}

const STYLE = `
header { border-bottom: 1px solid var(--line); }
main { position: relative; background: #fff; }
controlledframe { position: absolute; inset: 0; width: 100%; height: 100%; }
`;

// biome-ignore-start lint/suspicious/noExplicitAny: page globals are unknown here
function showPage({ token, url, partition }: { token: string; url: string; partition: string }): void {
  const { document, CustomEvent } = globalThis as any;
  const wishes = new Map<number, any>();
  let lastWish = 0;
  const add = (name: string) => {
    const element = document.createElement('controlledframe');
    element.setAttribute('partition', partition);
    element.setAttribute('name', name);
    element.addEventListener('newwindow', (event: any) => {
      event.preventDefault();
      wishes.set(++lastWish, event.window);
      const wish = {
        url: event.targetUrl,
        disposition: event.windowOpenDisposition,
        width: event.initialWidth,
        height: event.initialHeight,
      };
      document.dispatchEvent(new CustomEvent('wish', { detail: JSON.stringify([name, lastWish, wish]) }));
    });
    element.addEventListener('close', () => element.remove());
    document.querySelector('main').append(element);
    return element;
  };
  // An identity provider asks in a window of its own: it lies over the page that opened it until it closes itself.
  document.addEventListener('order', (event: any) => {
    const [, command, value] = JSON.parse(event.detail);
    const window = wishes.get(value?.wish ?? value);
    if (command === 'refuse') window?.discard();
    if (command !== 'popup') return;
    const popup = add(value.token);
    if (value.joined) return window?.attach(popup);
    window?.discard();
    popup.src = value.url;
  });
  document.addEventListener('DOMContentLoaded', () => {
    const element = add(token);
    element.addEventListener('loadstop', () => element.focus(), { once: true }); // so that one can type at once
    element.src = url;
  });
}

/** Between the world that sees the elements' events and the one that can talk to the main process. */
function relay(send: (channel: string, ...args: unknown[]) => void, guests: string): void {
  const { document, CustomEvent, quibHost } = globalThis as any;
  document.addEventListener('wish', (event: any) => send('new-window', ...JSON.parse(event.detail)));
  quibHost.on(guests, (event: string, _token: string, payload: unknown) => {
    if (event === 'command') document.dispatchEvent(new CustomEvent('order', { detail: JSON.stringify(payload) }));
  });
}
// biome-ignore-end lint/suspicious/noExplicitAny: see above
