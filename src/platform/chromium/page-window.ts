/** A window that shows one web page below its title row, in the storage of a session: the sign-in page. */
import { GUEST_NAME } from '../../shared/guest-wire.ts';
import { prepareSmall } from './small-window.ts';
import type { Launch } from './windows.ts';

export type PageWindowOptions = { title: string; url: string; width: number; height: number };

/** The page arrives like any guest; `token` is the name by which it is known then. */
export function preparePage({ title, url, width, height }: PageWindowOptions, partition: string, theme: 'light' | 'dark'): { launch: Launch; token: string } {
  const token = GUEST_NAME + crypto.randomUUID();
  const small = prepareSmall({ title, width, height, body: '', style: STYLE }, theme);
  return {
    token,
    launch: {
      path: small.path,
      prepare(send) {
        small.prepare(send);
        // In the page's own world, the only one that sees what the element's events carry.
        send('Page.addScriptToEvaluateOnNewDocument', { source: `(${showPage})(${JSON.stringify({ token, url, partition })});` });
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
  const { document } = globalThis as any;
  const frame = (name: string) => {
    const element = document.createElement('controlledframe');
    element.setAttribute('partition', partition);
    element.setAttribute('name', name);
    // An identity provider asks in a window of its own: it lies over the page that opened it until it closes itself.
    element.addEventListener('newwindow', (event: any) => {
      const popup = frame('');
      document.querySelector('main').append(popup);
      event.window.attach(popup);
    });
    element.addEventListener('close', () => element.remove());
    return element;
  };
  document.addEventListener('DOMContentLoaded', () => {
    const element = frame(token);
    document.querySelector('main').append(element);
    element.src = url;
  });
}
// biome-ignore-end lint/suspicious/noExplicitAny: see above
