/**
 * How we reach remote servers: with our own requests, which use the system's proxy, wait as long as a call takes, and send a key only to
 * the server that it was made for.
 */
import type { IncomingMessage } from 'node:http';
import { httpStream } from '../base/http.ts';
import { fairly } from './fairly.ts';

type Fetch = (address: string | URL, init?: RequestInit) => Promise<Response>;
type Renewed = { status: number; headers: Record<string, string>; text: string };

const LONGEST_ANSWER = 64 * 1024 * 1024;
const RENEWED_FOR_MS = 60_000;

/**
 * When a sign-in expires, concurrent calls renew it with the same token. Servers that accept each token only once would sign the user out,
 * so the calls share the first response.
 */
const renewals = new Map<string, Promise<Renewed>>();

/** `headers` are the user's own for this server, often including a key. */
export function fetchFor(server: URL, headers: Readonly<Record<string, string>>): Fetch {
  return async (address, { method = 'GET', headers: given, body, signal } = {}) => {
    const url = new URL(address);
    const sent = Object.fromEntries(new Headers(given ?? {}));
    const isServer = url.origin === server.origin;
    // The library requests an event stream, which would stay open and which nothing here reads. Respond like a server without one.
    if (isServer && method === 'GET' && isStreamForNews(sent)) return new Response(null, { status: 405 });
    const request = {
      method,
      headers: { ...(isServer && headers), ...sent },
      ...(body != null && { body: String(body) }),
      maxRedirects: 0, // the library handles redirects and stays on the server
      signal: signal ?? new AbortController().signal,
    };
    if (body instanceof URLSearchParams && body.get('grant_type') === 'refresh_token') {
      const { status, headers: answered, text } = await renewOnce(url, String(body), request);
      return new Response(text, { status, headers: answered });
    }
    const reply = await httpStream(url.href, request);
    const isStream = /^text\/event-stream\b/i.test(reply.headers['content-type'] ?? '');
    const asked = isStream && method === 'POST' ? idOf(request.body) : undefined;
    return new Response(HAS_NO_BODY.has(reply.status) ? null : toStream(reply.body, isStream, asked), {
      status: reply.status,
      headers: reply.headers,
    });
  };
}

const HAS_NO_BODY = new Set([204, 205, 304]);

const isStreamForNews = (headers: Record<string, string>): boolean =>
  headers.accept === 'text/event-stream' && headers['mcp-protocol-version'] !== undefined && !headers['last-event-id'];

async function renewOnce(url: URL, body: string, request: Parameters<typeof httpStream>[1]): Promise<Renewed> {
  const key = `${url.href} ${body}`;
  let renewal = renewals.get(key);
  if (!renewal) {
    renewal = (async () => {
      // The request has its own timeout, since the first caller may be gone before the others have their response.
      const reply = await httpStream(url.href, { ...request, signal: AbortSignal.timeout(60_000) });
      const pieces = await Array.fromAsync(limited(reply.body, false));
      return { status: reply.status, headers: reply.headers, text: Buffer.concat(pieces).toString() };
    })();
    renewals.set(key, renewal);
    const forget = () => void renewals.delete(key);
    renewal.then(() => setTimeout(forget, RENEWED_FOR_MS).unref(), forget);
  }
  return renewal;
}

/** Reads the response only as fast as the library does. Unread data is not fetched, and canceling ends the response. */
function toStream(body: IncomingMessage, isStream: boolean, asked: unknown): ReadableStream<Uint8Array> {
  body.on('error', () => {}); // even when nothing reads it anymore
  const pieces = answered(limited(body, isStream), asked);
  return new ReadableStream(
    {
      async pull(controller) {
        const { value, done } = await pieces.next();
        if (done) controller.close();
        else controller.enqueue(value);
      },
      cancel: () => void body.destroy(),
    },
    { highWaterMark: 0 },
  );
}

/** Ends a response that is too long. A stream may go on forever, but a single event may not. */
async function* limited(body: IncomingMessage, isStream: boolean): AsyncGenerator<Buffer, void> {
  let length = 0;
  for await (const piece of fairly(body)) {
    length = isStream && /\r?\n\r?\n/.test(piece.toString('latin1')) ? 0 : length + piece.length;
    if (length > LONGEST_ANSWER) throw new Error('The server sent an endless response');
    yield piece;
  }
}

/**
 * If a stream ends without a response, its call would wait forever. So always append one of our own, which is ignored if there was one
 * before. Servers that number their events can resume after an interruption and are left alone.
 */
async function* answered(pieces: AsyncGenerator<Buffer, void>, asked: unknown): AsyncGenerator<Uint8Array, void> {
  let isNumbered = false;
  try {
    for await (const piece of pieces) {
      isNumbered ||= /^id:/m.test(piece.toString('latin1'));
      yield piece;
    }
  } catch (error) {
    if (asked === undefined || isNumbered) throw error;
  }
  if (asked === undefined || isNumbered) return;
  const error = { code: -32000, message: 'The connection was lost before the server answered' };
  yield Buffer.from(`\n\ndata: ${JSON.stringify({ jsonrpc: '2.0', id: asked, error })}\n\n`);
}

function idOf(body: string | undefined): unknown {
  const { id } = JSON.parse(body ?? '{}') as { id?: unknown };
  return id;
}
