/** Serves the chrome page's files to the installed app, on a loopback port that the engine alone is told about. */
import { readFileSync } from 'node:fs';
import type { IncomingHttpHeaders, RequestListener, Server } from 'node:http';
import { type AddressInfo, createServer } from 'node:net';
import { extname, join, normalize } from 'node:path';

/** The app's made-up address. It is part of the app's identity in every profile, so it must never change. */
export const APP_HOST = 'vantle.localhost:8910';
/** A page without content: small windows get their markup from the main process. */
export const BLANK_PAGE = 'blank.html';

const TYPES: Record<string, string> = {
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript',
  '.css': 'text/css',
  '.json': 'application/json',
  '.svg': 'image/svg+xml',
  '.png': 'image/png',
  '.woff2': 'font/woff2',
  '.webmanifest': 'application/manifest+json',
};

export type AppServer = {
  port: number;
  warmUp(path: string): void;
  /** Serves the content to the app until `takeBack` is called. Returns the path where the app finds it. */
  lend(content: Uint8Array): { path: string; takeBack(): void };
  close(): void;
};

/**
 * Every page in the engine can reach this address, so a visited page could detect this browser by the answer. What the engine fetches for
 * the app itself has no site and is no navigation; pages can't fake that (seen in 156).
 */
const isFromPage = ({ 'sec-fetch-site': site, 'sec-fetch-mode': mode }: IncomingHttpHeaders): boolean =>
  site !== undefined && (site !== 'none' || mode !== 'no-cors');

/** Uses another port if the wanted one is taken. */
export async function startAppServer(folder: string, wanted = 0): Promise<AppServer> {
  const lent = new Map<string, Uint8Array>();
  let lastLent = 0;
  const answer: RequestListener = (request, response) => {
    // A site may point its own domain at this port; only the engine knows the name in `APP_HOST`.
    if (request.headers.host !== APP_HOST || isFromPage(request.headers)) return void request.socket.destroy(); // as if nothing were listening
    const send = (type: string, body: string | Uint8Array) =>
      response.writeHead(200, { 'content-type': type, 'cache-control': 'no-cache' }).end(body);
    try {
      const path = normalize(decodeURIComponent(URL.parse(request.url ?? '/', 'http://x')?.pathname ?? '/'));
      const content = lent.get(path);
      if (content) return send('application/octet-stream', content);
      if (path === `/${BLANK_PAGE}`)
        return send(TYPES['.html']!, '<!doctype html><meta charset="utf-8"><title></title>');
      send(TYPES[extname(path)] ?? 'application/octet-stream', readFileSync(join(folder, path)));
    } catch {
      response.writeHead(404).end();
    }
  };
  // The engine starts as soon as the port is known. Node's HTTP modules take longer to load and are not needed until later.
  let web: Server | undefined;
  const server = createServer((socket) => {
    web ??= Object.assign(process.getBuiltinModule('node:http').createServer(answer), { keepAliveTimeout: 60_000 });
    web.emit('connection', socket);
  });
  const open = (port: number) =>
    new Promise<void>((resolve, reject) => server.once('error', reject).listen(port, '127.0.0.1', resolve));
  await open(wanted).catch(() => open(0));
  server.unref();
  const { port } = server.address() as AddressInfo;
  return {
    port,
    /** Node's first response takes much longer than later ones, so we request one ourselves while the engine starts. */
    warmUp: (path) =>
      void process
        .getBuiltinModule('node:http')
        .get({ port, path: `/${path}`, headers: { host: APP_HOST }, agent: false }, (response) => response.resume())
        .on('error', () => {}),
    lend(content) {
      const path = `/lent/${++lastLent}`;
      lent.set(path, content);
      return { path, takeBack: () => void lent.delete(path) };
    },
    close: () => {
      server.close();
      web?.closeAllConnections();
    },
  };
}
