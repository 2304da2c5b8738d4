/** What may be read of an extension's folder, and by whom. */
import { readFileSync, realpathSync, statSync } from 'node:fs';
import { extname, resolve, sep } from 'node:path';
import type { OwnAnswer, Session, Unlisten } from '../../platform/index.ts';
import { extensionOrigin } from '../../shared/extensions.ts';
import { fromEngineAddress } from '../../shared/own-address.ts';
import { isDebugging } from './log.ts';
import { anyMatch } from './match-pattern.ts';
import type { Bundle } from './registry.ts';

const MIME: Record<string, string> = {
  '.html': 'text/html',
  '.htm': 'text/html',
  '.js': 'text/javascript',
  '.mjs': 'text/javascript',
  '.css': 'text/css',
  '.json': 'application/json',
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.gif': 'image/gif',
  '.svg': 'image/svg+xml',
  '.webp': 'image/webp',
  '.woff2': 'font/woff2',
  '.txt': 'text/plain',
};
const STATUS = { 'bad url': 400, 'path escapes the bundle': 403, 'not web-accessible': 403, 'not found': 404 };
export type Refusal = keyof typeof STATUS;

/** The file behind an extension URL. `page` is the requesting page if it does not belong to the extension. */
export function fileOf(
  { entry, manifest }: Bundle,
  url: string,
  page?: string,
): { path: string; mime: string } | { refused: Refusal } {
  let path: string;
  try {
    path = decodeURIComponent(new URL(url).pathname).replace(/^\/+/, '');
  } catch {
    return { refused: 'bad url' };
  }
  if (!path) return { refused: 'not found' };
  const isWithin = (folder: string, file: string) => file === folder || file.startsWith(folder + sep);
  const [folder, file] = [resolve(entry.dir), resolve(entry.dir, path)];
  if (!isWithin(folder, file)) return { refused: 'path escapes the bundle' };
  const isAccessible = manifest.web_accessible_resources.some(
    ({ resources, matches }) => resources.some((glob) => globMatches(glob, path)) && anyMatch(matches, page ?? ''),
  );
  if (page !== undefined && !isAccessible) return { refused: 'not web-accessible' };
  try {
    const real = realpathSync(file);
    if (!isWithin(realpathSync(folder), real)) return { refused: 'path escapes the bundle' }; // a link that points outside the bundle
    if (!statSync(real).isFile()) return { refused: 'not found' };
    return { path: real, mime: MIME[extname(file).toLowerCase()] ?? 'application/octet-stream' };
  } catch {
    return { refused: 'not found' };
  }
}

const ICON_TYPES = ['.png', '.jpg', '.jpeg', '.gif', '.svg', '.webp'];

export function iconOf(bundle: Bundle, path: string): string | null {
  const file = fileOf(bundle, `${extensionOrigin(bundle.entry.id)}/${path}`);
  if ('refused' in file || !ICON_TYPES.includes(extname(path).toLowerCase())) return null;
  return `data:${file.mime};base64,${readFileSync(file.path, 'base64')}`;
}

/**
 * Serves the extension's files. Its own pages can load all of them, in tabs and in frames. Other pages can load only what the manifest
 * lists for them, even when they navigate a tab or frame to a file.
 */
export function serveFiles(session: Session, bundle: Bundle, options?: { pages: RegExp }): Unlisten {
  const origin = `${extensionOrigin(bundle.entry.id)}/`;
  return session.serve(
    origin,
    ({ url, headers, contents, mainFrame, frameUrl }) => {
      const from = frameUrl || (contents?.url ?? '');
      // A tab that started with a page of the extension may have navigated anywhere since.
      const isOwn = [mainFrame && contents?.wanted, fromEngineAddress(headers.Referer ?? '')].some(
        (page) => page && page.startsWith(origin),
      );
      return answerWith({ url, headers, from }, fileOf(bundle, url, isOwn ? undefined : from));
    },
    options,
  );
}

type Wish = { url: string; headers: Record<string, string>; from: string };

export function answerWith(wish: Wish, file: ReturnType<typeof fileOf>): OwnAnswer {
  if ('refused' in file) return refusal(wish, file.refused);
  const headers = {
    'content-type': file.mime,
    'cross-origin-resource-policy': 'cross-origin',
    'access-control-allow-origin': '*',
  };
  return { status: 200, headers, body: readFileSync(file.path) };
}

function refusal({ url, headers, from }: Wish, refused: Refusal): OwnAnswer {
  if (isDebugging()) console.warn(`[ext] refusing ${url}; headers: ${JSON.stringify(headers)}`);
  console.warn(`[ext] ${refused}: ${url} (from ${from || 'none'})`);
  return { status: STATUS[refused], headers: { 'content-type': 'text/plain' }, body: refused };
}

const globMatches = (glob: string, path: string): boolean =>
  new RegExp(
    `^${glob
      .split('*')
      .map((part) => part.replace(/[.+?^${}()|[\]\\]/g, '\\$&'))
      .join('.*')}$`,
    's',
  ).test(path);
