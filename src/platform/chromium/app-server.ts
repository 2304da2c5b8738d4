/** Serves the chrome page's files to the installed app, on a loopback port that the engine alone is told about. */
import { readFile } from 'node:fs/promises';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { extname, join, normalize } from 'node:path';

/** The app's made-up address. It is part of the app's identity in every profile, so it must never change. */
export const APP_HOST = 'vantle.localhost:8910';
/** A page without content: small windows get their markup from the main process. */
export const BLANK_PAGE = 'blank.html';

const TYPES: Record<string, string> = {
  '.html': 'text/html; charset=utf-8', '.js': 'text/javascript', '.css': 'text/css', '.json': 'application/json',
  '.svg': 'image/svg+xml', '.png': 'image/png', '.woff2': 'font/woff2', '.webmanifest': 'application/manifest+json',
};

export type AppServer = { port: number; close(): void };

export async function startAppServer(folder: string): Promise<AppServer> {
  const server = createServer(async (request, response) => {
    const path = normalize(decodeURIComponent(URL.parse(request.url ?? '/', 'http://x')?.pathname ?? '/'));
    const send = (type: string, body: string | Uint8Array) => response.writeHead(200, { 'content-type': type, 'cache-control': 'no-cache' }).end(body);
    if (path === `/${BLANK_PAGE}`) return send(TYPES['.html']!, '<!doctype html><meta charset="utf-8"><title></title>');
    try {
      send(TYPES[extname(path)] ?? 'application/octet-stream', await readFile(join(folder, path)));
    } catch {
      response.writeHead(404).end();
    }
  });
  server.keepAliveTimeout = 60_000;
  await new Promise<void>((resolve, reject) => server.once('error', reject).listen(0, '127.0.0.1', resolve));
  server.unref();
  return {
    port: (server.address() as AddressInfo).port,
    close: () => {
      server.close();
      server.closeAllConnections();
    },
  };
}
