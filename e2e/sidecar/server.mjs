// Stands in for the server behind the project client: reports its progress, serves a page, and forwards requests to the surrounding
// program.
import { existsSync, readFileSync } from 'node:fs';
import { createServer } from 'node:http';
import { setTimeout as delay } from 'node:timers/promises';

const { PORT, SHELL_IPC_PORT, SHELL_IPC_TOKEN, SHELL_PARENT_PID, QUIB_HOME } = process.env;
const file = `${QUIB_HOME}/orders`;
const orders = existsSync(file) ? JSON.parse(readFileSync(file, 'utf8')) : {};
if (orders.exit) process.exit(orders.exit);
console.log('[2026-01-01T00:00:00Z] PostgreSQL: fetching');
if (orders.wait) await delay(orders.wait);

const page = `<!doctype html><title>Client</title><h1>Client</h1><p id="where"></p><p id="size"></p><input id="field">
<script>where.textContent = location.search; size.textContent = innerWidth + ' ' + innerHeight; electronAPI?.notifySpaReady();</script>`;
createServer(async (request, response) => {
  const { pathname, searchParams } = new URL(request.url, 'http://x');
  if (pathname === '/pid') return response.end(String(process.pid));
  if (pathname === '/crash') process.exit(3);
  if (pathname === '/failing') return response.writeHead(500, { 'content-type': 'text/html' }).end(page);
  // Forwards a request to the program, as the real sidecar does when it needs a screenshot.
  if (pathname === '/ask') {
    const [path, token] = [searchParams.get('path'), searchParams.get('token') ?? SHELL_IPC_TOKEN];
    const reply = await fetch(`http://127.0.0.1:${SHELL_IPC_PORT}${path}`, {
      method: request.method,
      headers: { authorization: `Bearer ${token}` },
      ...(request.method === 'POST' && { body: request, duplex: 'half' }),
    });
    return response.writeHead(200).end(JSON.stringify([reply.status, await reply.text()]));
  }
  response.writeHead(200, { 'content-type': 'text/html' }).end(page);
}).listen(Number(PORT), '127.0.0.1', () => console.log('Server running'));
setInterval(() => {
  try {
    process.kill(Number(SHELL_PARENT_PID), 0);
  } catch {
    process.exit();
  }
}, 2000);
