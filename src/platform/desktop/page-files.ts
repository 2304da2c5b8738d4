/** Files that a page wants. It gets every file of a folder, so the user is asked again, as people often choose one that contains too much. */
import { access, constants, readdir, realpath, stat } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import type { Dialogs } from '../desktop.ts';
import type { Window } from '../window.ts';
import type { Bus } from './bus.ts';
import type { FileChooser } from './file-chooser.ts';

type Request = {
  kind: 'file' | 'files' | 'folder';
  filters: { name: string; extensions: string[] }[];
  parent: Window | null;
  signal: AbortSignal;
};

/** How long the question waits for the number of files. */
const COUNT_MS = 1500;

export function createPageFiles(chooser: FileChooser, messageBox: Dialogs['messageBox']) {
  return async ({ kind, ...request }: Request): Promise<{ paths: string[]; from: string } | null> => {
    if (kind === 'files') {
      const paths = await chooser.openFiles({ ...request, title: 'Choose files' });
      return paths && { paths, from: dirname(paths[0]!) };
    }
    const isFolder = kind === 'folder';
    const title = isFolder ? 'Choose a folder to upload' : 'Choose a file';
    const path = await chooser.openFile({ ...request, title, folder: isFolder });
    if (path === null) return null;
    const from = dirname(path);
    if (!isFolder) return { paths: [path], from };

    const { parent, signal } = request;
    const name = basename(path) || path;
    const found: Found = { files: [], unreadable: 0 };
    const stopped = new AbortController();
    const done = new AbortController();
    const all = findFiles(path, found, AbortSignal.any([stopped.signal, signal])).then(() => done.abort());
    await Promise.race([all, delay(COUNT_MS, null, { ref: false })]);
    const answer = await messageBox({ ...questionAbout(name, found, done.signal.aborted), parent, signal });
    if (answer === UPLOAD && !done.signal.aborted) {
      const message = `Looking for all files in “${name}”…`;
      await messageBox({ message, buttons: ['Cancel'], parent, signal: AbortSignal.any([done.signal, signal]) });
    }
    const isWanted = answer === UPLOAD && done.signal.aborted && !signal.aborted;
    stopped.abort();
    return isWanted ? { paths: found.files, from } : null;
  };
}

const UPLOAD = 1;
type Found = { files: string[]; unreadable: number };

function questionAbout(name: string, { files: { length: count }, unreadable }: Found, isAll: boolean) {
  if (count === 0 && isAll)
    return {
      message: `There are no files in “${name}”`,
      detail: unreadable ? 'You don’t have permission to open what is there.' : '',
    };
  const number = count.toLocaleString('en');
  const files = isAll ? `${number} ${count === 1 ? 'file' : 'files'}` : `more than ${number} files`;
  const left = unreadable ? ` ${unreadable.toLocaleString('en')} can’t be opened and will be missing.` : '';
  return {
    type: 'question' as const,
    message: `Upload ${files} to this site?`,
    detail: `It gets everything in “${name}”. Only do this if you trust the site.${left}`,
    buttons: ['Cancel', 'Upload'],
  };
}

/** Also in subfolders. Links can lead in a circle. */
async function findFiles(top: string, found: Found, signal: AbortSignal): Promise<void> {
  const seen = new Set<string>();
  const folders = [top];
  for (const folder of folders) {
    if (signal.aborted) return;
    const real = await realpath(folder).catch(() => folder);
    if (seen.has(real)) continue;
    seen.add(real);
    const entries = await readdir(folder, { withFileTypes: true }).catch(() => null);
    if (!entries) found.unreadable++;
    const paths = (entries ?? []).map(async (entry) => {
      const path = join(folder, entry.name);
      const there = entry.isSymbolicLink() ? await stat(path).catch(() => null) : entry;
      if (there?.isDirectory()) folders.push(path);
      if (!there?.isFile()) return [];
      const isReadable = await access(path, constants.R_OK).then(
        () => true,
        () => false,
      );
      if (!isReadable) found.unreadable++;
      return isReadable ? path : [];
    });
    for (const path of (await Promise.all(paths)).flat().sort()) found.files.push(path);
  }
}

const PORTAL = 'org.freedesktop.portal';
/** Older ones can't choose folders, and the engine does without them. */
const LEAST_VERSION = 3;

/** Whether the desktop has a file dialog of its own for other programs. The question may start that service. */
export async function hasFileDialog(bus: Bus): Promise<boolean> {
  const [version] = await bus.call({
    to: `${PORTAL}.Desktop`,
    path: '/org/freedesktop/portal/desktop',
    iface: 'org.freedesktop.DBus.Properties',
    member: 'Get',
    signature: 'ss',
    args: [`${PORTAL}.FileChooser`, 'version'],
    timeout: 25_000,
  });
  return Number(version) >= LEAST_VERSION;
}
