/*
 * Hands invented import lists to `brokenLayers` and compares the whole list of sentences it
 * returns, so the files named here need not exist. Each row holds a title, the imports and the
 * expected sentences, and an empty list there means that the imports are allowed. Both the wording
 * and the order of the sentences count.
 */
import { expect, test } from 'vitest';
import { brokenLayers } from './layers.ts';

/**
 * Shortens paths under src/main: `main('a/x', 'b/index')` is an import from src/main/a/x.ts to
 * src/main/b/index.ts.
 */
const main = (from: string, to: string) => ({ from: `src/main/${from}.ts`, to: `src/main/${to}.ts` });

// The circle rows break no other rule, so the circle is the only thing reported, at the import
// that leads back to the start. In the last row two of the five imports stay silent: host.ts is
// the one host file open to `commands`, and main.ts lies outside the floors' folders, which ranks
// it above them all.
test.each([
  [
    'through an index, and down to the floor',
    [main('dock/docks', 'shell/index'), main('dock/docks', 'base/files')],
    [],
  ],
  [
    'past an index',
    [main('dock/docks', 'shell/layouts')],
    ['src/main/dock/docks.ts imports src/main/shell/layouts.ts: use its index.ts.'],
  ],
  [
    'up from the floor',
    [main('base/files', 'dock/index')],
    ['src/main/base/files.ts imports src/main/dock/index.ts: src/main/base is the floor and stands on no capability.'],
  ],
  [
    'in a circle',
    [main('a/x', 'b/index'), main('b/y', 'c/index'), main('c/z', 'a/index')],
    ['src/main/c/z.ts imports src/main/a/index.ts, which closes a circle: a → b → c → a.'],
  ],
  [
    'in a circle of the chrome page',
    [
      { from: 'src/chrome/state/a.ts', to: 'src/chrome/state/b.ts' },
      { from: 'src/chrome/state/b.ts', to: 'src/chrome/state/a.ts' },
    ],
    [
      'src/chrome/state/b.ts imports src/chrome/state/a.ts, which closes a circle: state/a.ts → state/b.ts → state/a.ts.',
    ],
  ],
  [
    'past the interfaces, to the engine',
    [{ from: 'src/main/dock/docks.ts', to: 'src/platform/chromium/page.ts' }],
    [
      'src/main/dock/docks.ts imports src/platform/chromium/page.ts: src/main may use src/platform, src/shared, src/windows.',
    ],
  ],
  [
    'between the floors of the chrome page, or past the host interface',
    [
      { from: 'src/chrome/commands/view.tsx', to: 'src/chrome/host/host.ts' },
      { from: 'src/chrome/commands/view.tsx', to: 'src/chrome/host/vantle.ts' },
      { from: 'src/chrome/state/types.ts', to: 'src/chrome/dialogs/index.tsx' },
      { from: 'src/chrome/state/types.ts', to: 'src/chrome/app.tsx' },
      { from: 'src/chrome/main.ts', to: 'src/chrome/state/types.ts' },
    ],
    [
      "src/chrome/commands/view.tsx imports src/chrome/host/vantle.ts: import { host } from '#host', which may be a phone.",
      'src/chrome/state/types.ts imports src/chrome/dialogs/index.tsx: in src/chrome, state is a floor below dialogs.',
      'src/chrome/state/types.ts imports src/chrome/app.tsx: in src/chrome, state is a floor below what starts the page.',
    ],
  ],
])('%s', (_, imports, said) => expect(brokenLayers(imports)).toEqual(said));
