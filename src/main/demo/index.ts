/** Runs that nobody watches: "--open=…" shows a part of the frame right away, "--capture=…" saves a picture of the window. */
import { writeFile } from 'node:fs/promises';
import { switchValue } from '../base/switches.ts';
import type { Capability, ShellWindowContext } from '../shell/index.ts';
import { openSeeds } from './open-seeds.ts';

const CAPTURE_DELAY_MS = 4500;

export const demo: Capability = {
  name: 'automated runs',
  state({ shell: { argv, settings } }, { tabs = [], activeTabId }) {
    const name = switchValue(argv, 'open');
    if (!name) return {};
    const active = tabs.find((tab) => typeof tab === 'object' && tab.id === activeTabId);
    return openSeeds(name, typeof active === 'object' ? active : undefined, settings);
  },
  firstLoad(context) {
    const { argv } = context.shell;
    if (argv.includes('--open=toast')) {
      context.send('vantle:toast', {
        id: 'demo',
        kind: 'download',
        title: 'quib-vantle-1.0.104.dmg',
        state: 'completed',
        meta: '84.2 MB',
        lifetime: 'sticky',
        actions: [
          { id: 'open', label: 'Open', primary: true },
          { id: 'show', label: 'Show' },
        ],
      });
    }
    const path = switchValue(argv, 'capture');
    if (path) setTimeout(() => void capture(context, path), CAPTURE_DELAY_MS);
  },
};

async function capture({ shell, win }: ShellWindowContext, path: string): Promise<void> {
  try {
    await writeFile(path, await (await win.contents.capture()).toPng());
    console.error('[capture] wrote', path);
  } catch (error) {
    console.error('[capture] failed', error);
  }
  if (shell.argv.includes('--headless')) win.close(); // nobody watches this run, and its screenshot is taken
}
