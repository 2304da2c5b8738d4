/**
 * Files of this machine in tabs. The engine shows none by itself, so they are read here: the file that the user opened, and
 * for its page what lies in the same folder. The page gets an origin of its own that can read nothing else, and other sites
 * cannot reach files at all.
 */
import { open, realpath } from 'node:fs/promises';
import { dirname, extname, sep } from 'node:path';
import { fileURLToPath } from 'node:url';
import type { Contents, OwnAnswer, Platform, Session, Unlisten } from '../../platform/index.ts';

const FILES = 'file:///';
/** The word about a navigation may come after its request, and that about a new page after the requests of what lies beside it. */
const WORD_MS = 2000;

/** Scripts, forms and popups work, but the page's origin is nobody's: it reads no other file, not even as a frame. */
const OWN_ORIGIN =
  'sandbox allow-scripts allow-forms allow-modals allow-popups allow-popups-to-escape-sandbox allow-downloads allow-pointer-lock allow-presentation';

const TYPES: Record<string, string> = {
  '.html': 'text/html',
  '.htm': 'text/html',
  '.xhtml': 'application/xhtml+xml',
  '.xml': 'text/xml',
  '.svg': 'image/svg+xml',
  '.pdf': 'application/pdf',
  '.css': 'text/css',
  '.js': 'text/javascript',
  '.mjs': 'text/javascript',
  '.json': 'application/json',
  '.wasm': 'application/wasm',
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.gif': 'image/gif',
  '.webp': 'image/webp',
  '.avif': 'image/avif',
  '.ico': 'image/x-icon',
  '.mp3': 'audio/mpeg',
  '.ogg': 'audio/ogg',
  '.wav': 'audio/wav',
  '.mp4': 'video/mp4',
  '.webm': 'video/webm',
  '.woff': 'font/woff',
  '.woff2': 'font/woff2',
  '.ttf': 'font/ttf',
  '.otf': 'font/otf',
};

/** How long a file that is about to open is waited for. */
const PREPARED_MS = 60_000;

/** Holding requests slows every page of a session a little, so it is done only while one of them shows a file. */
export function serveLocalFiles(platform: Platform): { prepare(): void } {
  const serving = new Map<Session, Unlisten>();
  let preparedUntil = 0;
  /** The file that the user asked a tab to show, which no page can do. */
  const asked = new WeakMap<Contents, string>();

  const serve = (session: Session) => {
    if (serving.has(session)) return;
    serving.set(
      session,
      session.serve(FILES, async ({ url, contents }) => {
        if (!contents) return refusal(403, 'This file was not opened by you.');
        const path = pathOf(url);
        if (!path) return refusal(400, 'This is no address of a file.');
        const isAllowed = async () =>
          asked.get(contents) === withoutHash(url) ||
          (isFile(contents.url) && (await liesBeside(path, pathOf(contents.url))));
        for (const until = Date.now() + WORD_MS; !(await isAllowed()); ) {
          if (Date.now() > until) return refusal(403, 'This file was not opened by you.');
          await new Promise((resolve) => setTimeout(resolve, 10));
        }
        return read(path);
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
    let again = '';
    contents.on('navigation-start', ({ url, mainFrame, byPage }) => {
      if (!mainFrame || byPage || !isFile(url)) return;
      asked.set(contents, withoutHash(url));
      if (serving.has(session)) return;
      again = url; // this attempt may have left before its requests are held
      serve(session);
    });
    contents.on('failed-load', ({ url, mainFrame }) => {
      if (!mainFrame || url !== again) return;
      again = '';
      void contents.load(url).catch(() => {}); // the tab says so itself
    });
    contents.on('committed', ({ url, mainFrame, sameDocument }) => {
      if (!mainFrame || sameDocument) return;
      again = '';
      if (isFile(url)) return;
      asked.delete(contents); // or the site that came after the file could load it
      stopWhenUnused(session);
    });
    contents.on('destroyed', () => stopWhenUnused(session));
  });
  return {
    /** A file opens next, in one window or another. Without this its first attempt fails and is repeated. */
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

const isFile = (address: string): boolean => address.startsWith(FILES);
const withoutHash = (address: string): string => address.split('#')[0]!;

function pathOf(address: string): string | null {
  try {
    return fileURLToPath(withoutHash(address).split('?')[0]!);
  } catch {
    return null;
  }
}

/** In the page's own folder or below it, also after following links. */
async function liesBeside(path: string, page: string | null): Promise<boolean> {
  if (!page) return false;
  try {
    const folder = dirname(await realpath(page));
    return (await realpath(path)).startsWith(folder.endsWith(sep) ? folder : folder + sep);
  } catch {
    return false;
  }
}

async function read(path: string): Promise<OwnAnswer> {
  try {
    await using file = await open(path);
    const info = await file.stat();
    if (!info.isFile()) return refusal(404, 'This is no file.');
    const whole = info.size ? null : await file.readFile(); // the system's own files only seem to be empty
    const start = whole ?? (await file.read(Buffer.alloc(Math.min(info.size, 4096)), 0, undefined, 0)).buffer;
    const type =
      TYPES[extname(path).toLowerCase()] ??
      (start.includes(0) ? 'application/octet-stream' : 'text/plain; charset=utf-8');
    return {
      status: 200,
      headers: {
        'content-type': type,
        'cache-control': 'no-store',
        ...(/html|xml/.test(type) && { 'content-security-policy': OWN_ORIGIN }),
      },
      body: whole ?? { path, size: info.size },
    };
  } catch (error) {
    const missing = (error as NodeJS.ErrnoException).code === 'ENOENT';
    return refusal(missing ? 404 : 403, missing ? 'There is no such file.' : 'This file cannot be read.');
  }
}

const refusal = (status: number, text: string): OwnAnswer => ({
  status,
  headers: { 'content-type': 'text/plain; charset=utf-8', 'cache-control': 'no-store' },
  body: text,
});
