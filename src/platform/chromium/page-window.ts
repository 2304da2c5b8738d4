/** A window that shows one web page below its title row, in the storage of a session: the sign-in page. */
import { GUEST_NAME } from '../../shared/guest-wire.ts';
import type { ScriptText } from './page-scripts.ts';
import { prepareSmall } from './small-window.ts';
import type { Launch } from './windows.ts';

export type PageWindowOptions = { title: string; url: string; width: number; height: number };

/** The page arrives like any guest; `token` is the name by which it is known then. */
export function preparePage(
  { title, url, width, height }: PageWindowOptions,
  partition: string,
  theme: 'light' | 'dark',
  scriptText: ScriptText,
): { launch: Launch; token: string } {
  const token = GUEST_NAME + crypto.randomUUID();
  const small = prepareSmall(
    { title, width, height, body: '', style: STYLE, script: scriptText('page-window-wishes') },
    theme,
    scriptText,
  );
  return {
    token,
    launch: {
      path: small.path,
      prepare(send) {
        small.prepare(send);
        // In the page's own world, the only one that sees what the element's events carry.
        send('Page.addScriptToEvaluateOnNewDocument', {
          source: scriptText('page-window', { token, src: url, partition }),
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
