/**
 * Local files in tabs. The engine shows none by itself, so they are read here: the file that the user opened and, for its page, whatever
 * is in the same folder. The page gets its own origin, which can't read anything else, and other sites can't reach files at all.
 */
import { createHash } from 'node:crypto';
import { open, realpath } from 'node:fs/promises';
import { dirname, sep } from 'node:path';
import { fileURLToPath } from 'node:url';
import type { Contents, OwnAnswer, Platform, Session, Unlisten } from '../../platform/index.ts';
import { typeOfFile } from '../base/shown-files.ts';

const FILES = 'file:///';
/** How long requests for a page's neighboring files wait, since they may arrive before we hear about the page itself. */
const WORD_MS = 2000;

/** Scripts, forms, and popups work, but a file in a frame has an opaque origin: it and the page around it can't read each other. */
const FRAME =
  'sandbox allow-scripts allow-forms allow-modals allow-popups allow-popups-to-escape-sandbox allow-downloads allow-pointer-lock allow-presentation';
/** The page itself can reach what it writes into empty frames, such as an editor. It is alone in its site, so it can't read other files. */
const PAGE = `${FRAME} allow-same-origin`;

/** How long after `prepare` a file may still open. */
const PREPARED_MS = 60_000;

/** Intercepting requests slows every page in a session a little, so do it only while one of them shows a file. */
export function serveLocalFiles(platform: Platform): { prepare(): void } {
  const serving = new Map<Session, Unlisten>();
  let preparedUntil = 0;
  const shown = new WeakMap<Contents, Shown>();
  /** Pages can link to any file, but only files requested from outside a page open, and those already opened that way. */
  const mayShow = (contents: Contents, url: string) =>
    withoutHash(URL.parse(contents.wanted)?.href ?? '') === url || shown.get(contents)?.files.has(url) === true;

  const serve = (session: Session) => {
    if (serving.has(session)) return;
    serving.set(
      session,
      session.serve(FILES, async ({ url: address, contents, mainFrame }) => {
        const url = withoutHash(address);
        const path = pathOf(url);
        if (!contents || !path) return null;
        const isAllowed = async () =>
          (mainFrame && mayShow(contents, url)) || (await liesBeside(path, shown.get(contents)?.now ?? null));
        for (const until = Date.now() + WORD_MS; !(await isAllowed()); ) {
          if (Date.now() > until) return null;
          await new Promise((resolve) => setTimeout(resolve, 10));
        }
        if (mainFrame) shown.get(contents)?.files.add(url);
        return read(path, mainFrame);
      }),
    );
  };
  const stopWhenUnused = (session: Session) => {
    if (Date.now() < preparedUntil || session.contents().some(({ url, destroyed }) => !destroyed && isFile(url)))
      return;
    serving.get(session)?.();
    serving.delete(session);
  };

  platform.contents.on('created', (contents) => {
    const { session } = contents;
    const here: Shown = { files: new Set(), now: null };
    shown.set(contents, here);
    let again = '';
    contents.on('navigation-start', ({ url, mainFrame }) => {
      if (!mainFrame || !isFile(url) || !mayShow(contents, withoutHash(url)) || serving.has(session)) return;
      again = url; // this attempt may have started before requests were intercepted
      serve(session);
    });
    contents.on('failed-load', ({ url, mainFrame }) => {
      if (!mainFrame || url !== again) return;
      again = '';
      void contents.load(url).catch(() => {}); // the tab shows the error itself
    });
    contents.on('committed', ({ url, mainFrame, sameDocument }) => {
      if (!mainFrame || sameDocument) return;
      again = '';
      here.now = here.files.has(withoutHash(url)) ? pathOf(url) : null;
      if (!isFile(url)) stopWhenUnused(session);
    });
    contents.on('destroyed', () => stopWhenUnused(session));
  });
  return {
    /** Called when a file is about to open in some window. Without this call, its first attempt fails and is retried. */
    prepare() {
      preparedUntil = Date.now() + PREPARED_MS;
      for (const session of new Set([
        platform.sessions.default,
        ...platform.windows.all().map(({ contents }) => contents.session),
      ]))
        serve(session);
    },
  };
}

/** The files that a tab has shown and can go back to, and the path of the current one. */
type Shown = { files: Set<string>; now: string | null };

const isFile = (address: string): boolean => address.startsWith(FILES);
const withoutHash = (address: string): string => address.split('#')[0]!;

function pathOf(address: string): string | null {
  try {
    return fileURLToPath(withoutHash(address).split('?')[0]!);
  } catch {
    return null;
  }
}

/** Whether the file is in the page's folder or below it, after resolving links. */
async function liesBeside(path: string, page: string | null): Promise<boolean> {
  if (!page) return false;
  try {
    const folder = dirname(await realpath(page));
    return (await realpath(path)).startsWith(folder.endsWith(sep) ? folder : folder + sep);
  } catch {
    return false;
  }
}

async function read(path: string, mainFrame: boolean): Promise<OwnAnswer> {
  try {
    await using file = await open(path);
    const info = await file.stat();
    if (!info.isFile()) return refusal(404, 'This is not a file.');
    const whole = info.size ? null : await file.readFile(); // system files report a size of 0 but are not empty
    const start = whole ?? (await file.read(Buffer.alloc(Math.min(info.size, 4096)), 0, undefined, 0)).buffer;
    const type = typeOfFile(path, start);
    const hasScripts = /html|xml/.test(type);
    return {
      status: 200,
      headers: {
        'content-type': type,
        'cache-control': 'no-store',
        ...(hasScripts && { 'content-security-policy': mainFrame ? PAGE : FRAME }),
      },
      body: whole ?? { path, size: info.size },
      ...(hasScripts && mainFrame && { site: createHash('sha256').update(path).digest('hex').slice(0, 32) }),
    };
  } catch (error) {
    const missing = (error as NodeJS.ErrnoException).code === 'ENOENT';
    return refusal(missing ? 404 : 403, missing ? 'There is no such file.' : 'This file can’t be read.');
  }
}

const refusal = (status: number, text: string): OwnAnswer => ({
  status,
  headers: { 'content-type': 'text/plain; charset=utf-8', 'cache-control': 'no-store' },
  body: text,
});
