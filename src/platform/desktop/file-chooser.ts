/** Choosing files and folders. The window only shows: this side reads the folders and decides what may be chosen. */
import { access, constants, readdir, stat } from 'node:fs/promises';
import { homedir } from 'node:os';
import { basename, dirname, extname, join, resolve } from 'node:path';
import { userFolder } from './user-folders.ts';
import type { Dialogs } from '../desktop.ts';
import { unlessAborted } from '../errors.ts';
import type { Session } from '../session.ts';
import type { Window } from '../window.ts';
import type { ChooseFile, Entry, Filter, Folder } from '../../windows/choose-file/contract.ts';
import type { OpenOwnWindow } from '../own-window.ts';

type Request = {
  title: string;
  mode: ChooseFile['given']['mode'];
  name?: string;
  filters?: Filter[] | undefined;
  parent?: Window | null | undefined;
  signal?: AbortSignal | undefined;
};

export type FileChooser = Pick<Dialogs, 'openFile' | 'saveFile'> & {
  openFiles(request: Omit<Request, 'mode'>): Promise<string[] | null>;
};

/** Where files were last chosen and saved: nobody looks for a receipt among the photos that they uploaded before, or the other way around. */
export type LastFolders = { chosen?: string; saved?: string };
/** Remembers them after the program has ended. */
export type KeptFolders = {
  read(session: Session): LastFolders | null;
  write(session: Session, folders: LastFolders): void;
};

export function createFileChooser(
  openWindow: OpenOwnWindow,
  { home = homedir(), kept }: { home?: string; kept?: KeptFolders } = {},
): FileChooser {
  /** People often choose from the same folder again. Other accounts and private windows don't see where that was. */
  const last = new WeakMap<object, LastFolders>();

  const choose = async ({
    title,
    mode,
    name = '',
    filters = [],
    parent,
    signal,
  }: Request): Promise<string[] | null> => {
    const places = await usualPlaces(home);
    const session = parent?.contents.session;
    const whose = session ?? last;
    const way = mode === 'save' ? 'saved' : 'chosen';
    const lastFolders = () => last.get(whose) ?? (session && kept?.read(session)) ?? {};
    const usual = places.find((place) => place.name === 'Downloads')?.path ?? home;
    let folder = await readFolder(lastFolders()[way] ?? usual)
      .catch(() => readFolder(usual)) // the last one is gone, such as a removed drive
      .catch(() => readFolder(home))
      .catch(() => readFolder('/'));
    const opening = openWindow<ChooseFile>('choose-file', {
      title,
      width: 760,
      height: 520,
      resizable: true,
      parent,
      signal,
      given: { mode, name: basename(name), filters, places, folder },
    });
    const window = await unlessAborted(opening, signal);
    if (!window) return null;
    const finish = (...paths: string[]) => {
      const folders = { ...lastFolders(), [way]: mode === 'folder' ? paths[0]! : dirname(paths[0]!) };
      last.set(whose, folders);
      if (session) kept?.write(session, folders);
      window.close(paths);
    };
    const finishReadable = async (...paths: string[]) => {
      for (const path of paths)
        try {
          await access(path, constants.R_OK);
        } catch (error) {
          return window.say('problem', reason(error as Error, basename(path)));
        }
      finish(...paths);
    };
    const show = async (path: string, select = '') => {
      folder = await readFolder(path);
      window.say('folder', folder, select);
    };
    const take = async (typed: string, extension: string, replace: boolean) => {
      let path = resolve(folder.path, typed.replace(/^~(?=\/|$)/, home));
      let there = await stat(path).catch(() => null);
      if (there?.isDirectory()) return mode === 'folder' ? finish(path) : show(path);
      if (mode !== 'save')
        return there && mode !== 'folder'
          ? finishReadable(path)
          : window.say('problem', `There is no ${mode === 'folder' ? 'folder' : 'file'} “${typed}”.`);
      if (/[\\/]$/.test(typed) || !(await isFolder(dirname(path))))
        return window.say('problem', `There is no folder “${/[\\/]$/.test(typed) ? typed : dirname(path)}”.`);
      if (!there && extension && !extname(path)) {
        path += `.${extension}`;
        there = await stat(path).catch(() => null);
      }
      return there && !replace ? window.say('exists', typed, basename(path)) : finish(path);
    };
    // Reading a slow disk may take long; if the user clicks twice, the later click counts.
    let order = Promise.resolve();
    const inOrder = (work: () => unknown) => {
      order = order.then(async () => void (await work())).catch((error: Error) => window.say('problem', reason(error)));
    };
    window.on('show', (path) =>
      inOrder(() => show(resolve(folder.path, path), path === '..' ? basename(folder.path) : undefined)),
    );
    window.on('take', (typed, extension, replace) => inOrder(() => take(typed, extension, replace)));
    window.on('take-all', (names) =>
      inOrder(() => finishReadable(...names.map((one) => join(folder.path, basename(one))))),
    );
    return window.answer;
  };

  const chooseOne = async (request: Request) => (await choose(request))?.[0] ?? null;
  return {
    openFile: ({ folder, ...request }) => chooseOne({ ...request, mode: folder ? 'folder' : 'file' }),
    openFiles: (request) => choose({ ...request, mode: 'files' }),
    saveFile: (request) => chooseOne({ ...request, mode: 'save' }),
  };
}

const isFolder = (path: string) =>
  stat(path).then(
    (found) => found.isDirectory(),
    () => false,
  );

function reason(error: NodeJS.ErrnoException, file = ''): string {
  const what = file ? `“${file}”` : 'this folder';
  if (error.code === 'EACCES' || error.code === 'EPERM') return `You don’t have permission to open ${what}.`;
  if (error.code === 'ENOENT' || error.code === 'ENOTDIR') return `${file ? what : 'This folder'} no longer exists.`;
  return error.message;
}

async function readFolder(path: string): Promise<Folder> {
  const names = await readdir(path);
  const entries = await Promise.all(
    names.map(async (name): Promise<Entry | null> => {
      const found = await stat(join(path, name)).catch(() => null); // a broken link
      return found && { name, folder: found.isDirectory(), size: found.size, modified: found.mtimeMs };
    }),
  );
  const order = new Intl.Collator(undefined, { numeric: true, sensitivity: 'base' });
  return {
    path,
    parent: dirname(path) === path ? null : dirname(path),
    entries: entries
      .filter((entry) => entry !== null)
      .sort((a, b) => Number(b.folder) - Number(a.folder) || order.compare(a.name, b.name)),
  };
}

/** The user's folders under their desktop names, and removable drives. */
async function usualPlaces(home: string): Promise<{ name: string; path: string }[]> {
  const own = (['Desktop', 'Documents', 'Downloads', 'Music', 'Pictures', 'Videos'] as const).map((name) => ({
    name,
    path: userFolder(name, home),
  }));
  const mounts =
    process.platform === 'darwin'
      ? ['/Volumes']
      : ['/media', `/media/${basename(home)}`, `/run/media/${basename(home)}`];
  const plugged = (
    await Promise.all(
      mounts.map(async (folder) =>
        (await readdir(folder).catch(() => [])).map((name) => ({ name, path: join(folder, name) })),
      ),
    )
  )
    .flat()
    .filter(({ path }) => !mounts.includes(path));
  const places = [...own, ...plugged].filter(({ path }) => resolve(path) !== resolve(home));
  const there = await Promise.all(places.map(({ path }) => isFolder(path)));
  return [
    { name: 'Home', path: home },
    ...places.filter((_, index) => there[index]),
    { name: 'Computer', path: resolve('/') },
  ];
}
