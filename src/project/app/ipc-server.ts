/**
 * What only this program can do for the sidecar: pictures of pages, scripts and clicks in a provider's page, and the secrets. It listens
 * on this machine and answers nobody who does not show the token of this run.
 */
import { createHash, randomBytes, timingSafeEqual } from 'node:crypto';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { text } from 'node:stream/consumers';
import { z } from 'zod';
import { log } from '../../main/base/ulog.ts';
import { type Contents, OWN_WORLD, PAGE_WORLD, type Picture } from '../../platform/index.ts';
import type { FoundPlace } from '../../shared/publish-steps.ts';
import type { Size } from './offscreen.ts';
import type { PublishSecrets } from './secrets.ts';

/**
 * What the routes may use is handed in, so this server needs no knowledge of windows. `pages` is a
 * function because the list must be current for each request.
 */
export type IpcParts = {
  secrets: PublishSecrets;
  offscreen: {
    capture(url: string, size: Size): Promise<string>;
    run(url: string, script: string, size: Size, timeoutMs: number): Promise<unknown>;
  };
  /** Captures the front window; null if there is none. */
  capture(): Promise<Picture> | null;
  /** All pages, and those among them that show a provider's site. */
  pages(): { all: Contents[]; providers: Contents[] };
};
export type IpcServer = { port: number; token: string; close(): void };
/**
 * The kind of body decides the format that `send` uses: none gives an empty response, a string
 * plain text, and anything else JSON.
 */
type Reply = [status: number, body?: unknown];
/**
 * `body` is a function so that a request's stream is read only by routes that need it. Call it
 * once, as a stream cannot be read again.
 */
type Call = { path: string; query: URLSearchParams; body(): Promise<string> };

const SIZE = { width: 1280, height: 800 };
/**
 * Three forms build on this prefix: a slash and a key, `-keys`, and `-all`.
 */
const SECRET = '/publish/secret';
const NOT_FOUND: Reply = [404, 'Not found'];

/**
 * A request without `viewport` gets 1280 by 800, and one without `timeoutMs` gets 30 seconds. A
 * width of 0 or 1.5 is refused; `parse` then throws, which `answer` turns into a 500.
 */
const RunInPreview = z.object({
  url: z.string(),
  script: z.string(),
  viewport: z.object({ width: z.int().min(1), height: z.int().min(1) }).default(SIZE),
  timeoutMs: z.number().min(0).default(30_000),
});
const ClickAt = z.object({
  selector: z.string().optional(),
  x: z.number().optional(),
  y: z.number().optional(),
  button: z.string().optional(),
});

/**
 * The token is made afresh at each start, so the caller must pass both `port` and `token` on to
 * the sidecar.
 */
export async function startIpcServer(parts: IpcParts): Promise<IpcServer> {
  const token = randomBytes(32).toString('hex');
  const server = createServer((request, response) => void answer(parts, token, request, response));
  await new Promise<void>((resolve, reject) => {
    // Port 0 lets the system pick a free one. The real number exists only once the server listens,
    // so `address()` must come after this wait. A failure to listen rejects the start.
    server.once('error', reject).listen(0, '127.0.0.1', resolve);
  });
  const { port } = server.address() as AddressInfo;
  log(`[ipc] listens on port ${port}`);
  return {
    port,
    token,
    close() {
      server.close();
      // `close` alone refuses new connections but lets active ones go on, so a long script run
      // could hold the server open.
      server.closeAllConnections();
    },
  };
}

/**
 * Checks the token, picks a route, and sends its reply. An exception from a route becomes a 500
 * with its message, so a route returns a `Reply` for expected failures and may throw for the rest.
 */
async function answer(
  parts: IpcParts,
  token: string,
  request: IncomingMessage,
  response: ServerResponse,
): Promise<void> {
  const send = (status: number, body?: unknown) => {
    if (body === undefined) return response.writeHead(status).end();
    if (typeof body === 'string') return response.writeHead(status, { 'content-type': 'text/plain' }).end(body);
    response.writeHead(status, { 'content-type': 'application/json' }).end(JSON.stringify(body));
  };
  // This comes before the address is parsed or the body read, so a caller without the token gets
  // an empty 401 and causes no further work.
  if (!isSame(request.headers.authorization ?? '', `Bearer ${token}`)) return void send(401);
  // `request.url` holds just the path and query, and `URL` needs a base to parse it. The host
  // given here is not used.
  const { pathname, searchParams: query } = new URL(request.url ?? '/', 'http://x');
  const name = `${request.method} ${pathname}`;
  const isPublish = name === 'POST /publish/exec' || name === 'POST /publish/click-at';
  try {
    const call: Call = { path: pathname, query, body: () => text(request) };
    // The prefix is tested in three exact forms so that a path like `/publish/secrets` does not
    // count as a secret call; it falls through to CALLS and ends as a 404.
    const reply =
      pathname === SECRET || pathname.startsWith(`${SECRET}/`) || pathname.startsWith(`${SECRET}-`)
        ? await secretCall(parts.secrets, name, call)
        : Object.hasOwn(CALLS, name)
          ? await CALLS[name]!(parts, call)
          : NOT_FOUND;
    send(...reply);
  } catch (error) {
    const { message } = error as Error;
    if (pathname.startsWith(SECRET)) log(`[publish-ipc] ${name} threw: ${message}`);
    send(500, isPublish ? { ok: false, error: message } : { error: message });
  }
}

/**
 * Keys are the method, a space and the path without its query. The match is exact, so a known path
 * with another method is not found.
 */
const CALLS: Record<string, (parts: IpcParts, call: Call) => Promise<Reply>> = {
  async 'GET /capture-preview'({ offscreen, capture }, { query }) {
    const url = query.get('url');
    // A missing or unreadable number, and also 0, gives the default: `vw=640` yields 640, `vw=0`
    // yields 1280.
    const side = (key: string, otherwise: number) => Number.parseInt(query.get(key) ?? '', 10) || otherwise;
    const own = url ? null : await capture();
    if (!url && !own) return [503, { error: 'No window available' }];
    const imageBase64 = url
      ? await offscreen.capture(url, { width: side('vw', SIZE.width), height: side('vh', SIZE.height) })
      : Buffer.from(await own!.toPng()).toString('base64');
    // The size is read from the picture itself, so it describes the image that is returned,
    // whichever way it was taken.
    return [200, { imageBase64, ...sizeOf(imageBase64), timestamp: Date.now() }];
  },

  async 'POST /run-in-preview'({ offscreen }, { body }) {
    const { url, script, viewport, timeoutMs } = RunInPreview.parse(JSON.parse(await body()));
    return [200, { result: await offscreen.run(url, script, viewport, timeoutMs) }];
  },

  async 'POST /publish/exec'({ pages }, { body }) {
    // The body is the script itself, not JSON.
    const script = await body();
    const { all, providers } = pages();
    log(`[publish-ipc] exec — ${providers.length} candidate(s)`);
    // With several provider pages, the first in the list gets the script; `click-at` chooses in
    // the same way.
    const [page] = providers;
    if (!page) {
      const error = 'no publish webview on a known provider domain';
      return [404, { ok: false, error, candidateUrls: all.map(({ url }) => url || '?') }];
    }
    log(`[publish-ipc] exec → ${page.url}`);
    return [200, { ok: true, result: await page.run(script, { world: PAGE_WORLD, gesture: true }) }];
  },

  async 'POST /publish/click-at'({ pages }, { body }) {
    // `parsed` turns broken JSON into null, which the schema rejects, so bad syntax and wrong
    // types share one 400 reply.
    const given = ClickAt.safeParse(parsed(await body()));
    if (!given.success) return [400, { ok: false, error: 'invalid JSON body' }];
    const { selector, button } = given.data;
    let { x, y } = given.data;
    const [page] = pages().providers;
    if (!page) return [404, { ok: false, error: 'no publish webview' }];
    // Full coordinates win over the selector. With a selector and `x: 5` alone, both values are
    // replaced by the place found, so the point never mixes two sources.
    if (selector && (x === undefined || y === undefined)) {
      const found = (await page.call('provider-page', [{ do: 'find', selector }], {
        world: OWN_WORLD,
      })) as FoundPlace | null;
      if (!found) return [404, { ok: false, error: `selector did not match: ${selector}` }];
      ({ x, y } = found);
    }
    // Without a selector, a missing coordinate counts as 0: `{"y": 12}` clicks at (0,12).
    const point = { x: x ?? 0, y: y ?? 0 };
    await page.click(point, button === 'right' ? 'right' : 'left');
    log(`[publish-ipc] click-at "${selector ?? ''}" @ (${point.x},${point.y})`);
    return [200, { ok: true, ...point }];
  },
};

/** Values are never logged. */
async function secretCall(secrets: PublishSecrets, name: string, { path, body }: Call): Promise<Reply> {
  log(`[publish-ipc] ${name}`);
  if (name === `GET ${SECRET}-keys`) {
    const keys = secrets.keys();
    log(`[publish-ipc] list → ${keys.length} keys`);
    return [200, keys];
  }
  if (name === `DELETE ${SECRET}-all`) {
    secrets.clearAll();
    log('[publish-ipc] clear-all done');
    return [204];
  }
  // Keys travel as base64url, so they may contain slashes, and a key named "all" arrives as
  // `/publish/secret/YWxs`, distinct from `-all`. An empty key matches none of the branches below
  // and ends as not found.
  const key = path.startsWith(`${SECRET}/`) ? Buffer.from(path.slice(SECRET.length + 1), 'base64url').toString() : '';
  const [method] = name.split(' ');
  if (key && method === 'GET') {
    const value = secrets.get(key);
    log(`[publish-ipc] get key="${key}" → ${value === null ? 'null' : `${value.length} bytes`}`);
    // Only null means absent: a stored empty string is still answered with 200.
    return value === null ? [404] : [200, { value }];
  }
  if (key && method === 'POST') {
    const value = await body();
    secrets.set(key, value);
    log(`[publish-ipc] set key="${key}" (${value.length} bytes) ok`);
    return [204];
  }
  if (key && method === 'DELETE') {
    secrets.clear(key);
    log(`[publish-ipc] clear key="${key}" ok`);
    return [204];
  }
  log(`[publish-ipc] unrecognized: ${name}`);
  return NOT_FOUND;
}

/** Compares two strings in constant time. */
const isSame = (given: string, wanted: string): boolean => {
  const digest = (word: string) => createHash('sha256').update(word).digest();
  // `timingSafeEqual` throws when lengths differ. Hashing first makes both sides 32 bytes,
  // whatever length was given.
  return timingSafeEqual(digest(given), digest(wanted));
};

/** In a PNG file, width and height come right after the signature and the header's name. */
function sizeOf(imageBase64: string): Size {
  // 32 Base64 characters decode to 24 bytes: 8 of signature, 4 of length, 4 of name, then width at
  // 16 and height at 20.
  const head = Buffer.from(imageBase64.slice(0, 32), 'base64');
  return { width: head.readUInt32BE(16), height: head.readUInt32BE(20) };
}

function parsed(body: string): unknown {
  try {
    return JSON.parse(body);
  } catch {
    return null;
  }
}
