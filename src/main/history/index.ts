/**
 * Keeps an account's browsing history, and the last picture of its frame, in separate files. The engine's storage would keep what the
 * user has deleted for months.
 */
import { readdirSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { readBytes, writeFileAtomic } from '../base/files.ts';
import { type Capability, perIdentity, type ShellWindowContext, tell } from '../shell/index.ts';

const NAME = /^\w[\w.-]{0,80}$/;
const FOLDER = 'history';
const PICTURE = 'frame.html';
const LONGEST = 16_000_000;

/** Each account's files by name, read once. */
const filesOf = perIdentity(({ root }) => readFiles(join(root!, FOLDER)));

export const history: Capability = {
  name: 'history',
  commands: {
    'read-history': (context) =>
      Object.fromEntries([...filesOf.of(context.shell, context.identity)].filter(([name]) => name !== PICTURE)),
    'write-history'(context, { name, text }) {
      if (typeof name !== 'string' || !NAME.test(name) || name === PICTURE) return null;
      if (text !== null && (typeof text !== 'string' || text.length > LONGEST)) return null;
      write(context, name, text);
      for (const window of context.shell.windows.ofIdentity(context.identity.id))
        if (window !== context.win) tell(window, 'vantle:history-written', { name, text });
      return null;
    },
    'keep-picture'(context, { html }) {
      if (typeof html === 'string' && html.length < LONGEST) write(context, PICTURE, html || null);
      return null;
    },
  },
  firstPage({ isPrivate, shell, identity }) {
    const picture = isPrivate ? undefined : filesOf.of(shell, identity).get(PICTURE);
    return picture ? { picture } : {};
  },
};

function readFiles(folder: string): Map<string, string> {
  const files = new Map<string, string>();
  for (const name of namesIn(folder)) {
    const text = readBytes(join(folder, name), (content) => content.toString());
    if (text !== null) files.set(name, text);
  }
  return files;
}

function namesIn(folder: string): string[] {
  try {
    return readdirSync(folder).filter((name) => NAME.test(name) && !name.endsWith('.tmp'));
  } catch {
    return []; // nothing kept yet
  }
}

function write({ shell, identity }: ShellWindowContext, name: string, text: string | null): void {
  const files = filesOf.of(shell, identity);
  if (files.get(name) === (text ?? undefined)) return;
  const file = join(identity.root!, FOLDER, name);
  if (text === null) files.delete(name);
  else files.set(name, text);
  writeFileAtomic(file, text ?? '', { secret: true }); // also before deleting: on a full disk, the old text would come back
  if (text === null) rmSync(file, { force: true });
}
