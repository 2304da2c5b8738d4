/**
 * Files for pages. An answer through the engine's pipe is one text, which holds up everything behind it. So the engine is sent to this
 * machine's own port instead, unseen by the page, with a word that is good for one request. A page that came from this port may load more
 * only from here (seen in 156), so small files take the same road.
 */
import { randomBytes } from 'node:crypto';
import { createReadStream } from 'node:fs';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { pipeline } from 'node:stream';
import type { OwnAnswer, OwnFile } from '../session.ts';

type Offer = { headers: Record<string, string>; file: OwnFile };

const OFFER_MS = 30_000;
const offers = new Map<string, Offer>();
let port: Promise<number> | null = null;

/** Returns the URL that serves the file. */
export async function offerFile(headers: OwnAnswer['headers'], file: OwnFile): Promise<string> {
  port ??= start();
  const word = randomBytes(24).toString('base64url');
  offers.set(word, { headers, file });
  setTimeout(() => offers.delete(word), OFFER_MS).unref();
  return `http://127.0.0.1:${await port}/${word}`;
}

function start(): Promise<number> {
  const server = createServer(answer).unref();
  return new Promise((resolve, reject) => {
    server.once('error', reject).listen(0, '127.0.0.1', () => resolve((server.address() as AddressInfo).port));
  });
}

/** Videos are requested in ranges. */
function answer({ url = '', headers: { range } }: IncomingMessage, response: ServerResponse): void {
  const word = url.slice(1);
  const offer = offers.get(word);
  offers.delete(word);
  if (!offer) return void response.writeHead(404).end();
  const {
    headers,
    file: { path, size },
  } = offer;
  const part = /^bytes=(\d+)-(\d*)$/.exec(range ?? '');
  const start = Number(part?.[1] ?? 0);
  const end = Math.min(Number(part?.[2] || size - 1), size - 1);
  if (start > end) return void response.writeHead(416, { 'content-range': `bytes */${size}` }).end();
  response.writeHead(part ? 206 : 200, {
    ...headers,
    'accept-ranges': 'bytes',
    'content-length': end - start + 1,
    ...(part && { 'content-range': `bytes ${start}-${end}/${size}` }),
  });
  pipeline(createReadStream(path, { start, end }), response, () => {}); // the page closes the response when it needs no more
}
