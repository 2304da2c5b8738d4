/** How a server has answered for a page: the engine tells that only to who listens to every request, which all pages would pay for. */
import { STATUS_CODES } from 'node:http';
import { fromEngineAddress } from '../../shared/own-address.ts';
import { type ContentsEvents, OWN_WORLD } from '../contents.ts';
import type { Fields } from './connection.ts';
import { fileNameIn } from './file-name.ts';
import type { Page } from './page.ts';

/** How long a server may take to name a file. Nothing waits for the name. */
const NAME_MS = 10_000;

/** Reads the response from the page, which knows the status from the start. A busy page answers late. Null if it knows nothing. */
export async function readResponse(
  page: Page,
  { url, mimeType }: Fields,
): Promise<ContentsEvents['response'][0] | null> {
  const status = Number(await page.run(`performance.getEntriesByType('navigation')[0]?.responseStatus`).catch(() => 0));
  if (!status) return null;
  const head = { url: fromEngineAddress(url), status, statusText: STATUS_CODES[status] ?? '', mimeType };
  return { ...head, fileName: mimeType === 'application/pdf' ? await readFileName(page, url) : undefined };
}

/**
 * The engine still has most headers in its cache. For others, we request only the headers from the server, unless the address already
 * contains a name.
 */
async function readFileName(page: Page, url: string): Promise<string | undefined> {
  const cache = page.posted || /\.pdf$/i.test(URL.parse(url)?.pathname ?? '') ? 'only-if-cached' : 'force-cache';
  return requestFileName(page, 'location.href', cache);
}

/** `address`: a script that gives it. */
export async function requestFileName(
  page: Page,
  address: string,
  cache: 'only-if-cached' | 'force-cache',
): Promise<string | undefined> {
  const script = `fetch(${address}, { method: 'HEAD', mode: 'same-origin', cache: '${cache}', signal: AbortSignal.timeout(${NAME_MS}) })
    .then(({ headers }) => headers.get('content-disposition') ?? '', () => '')`;
  return fileNameIn(String(await page.run(script, { world: OWN_WORLD }).catch(() => '')));
}
