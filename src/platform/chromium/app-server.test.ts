import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { connect } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { APP_HOST, startAppServer } from './app-server.ts';

/** Any page can reach the port, so requests may contain anything. Sent by hand because HTTP clients normalize addresses. */
function ask(port: number, path: string, host = APP_HOST): Promise<string> {
  return new Promise((resolve, reject) => {
    const socket = connect(port, '127.0.0.1', () =>
      socket.write(`GET ${path} HTTP/1.1\r\nhost: ${host}\r\nconnection: close\r\n\r\n`),
    );
    let answer = '';
    socket
      .on('data', (data) => {
        answer += data;
      })
      .on('end', () => resolve(answer))
      .on('error', reject);
  });
}

test("only the page's own files are served, whatever path is requested", async () => {
  const folder = mkdtempSync(join(tmpdir(), 'quib-served-'));
  mkdirSync(join(folder, 'dist'));
  writeFileSync(join(folder, 'secret'), 'secret');
  writeFileSync(join(folder, 'dist/page.js'), 'hello()');
  const server = await startAppServer(join(folder, 'dist'));
  try {
    expect(await ask(server.port, '/page.js?1')).toMatch(/ 200 .*text\/javascript.*hello\(\)/s);
    expect(await ask(server.port, '/page.js', `evil.test:${server.port}`)).toBe('');
    for (const path of ['/%', '/none.js', '/', '/../secret', '/..%2fsecret', '/%2e%2e/secret', '//secret', '/%00']) {
      expect(await ask(server.port, path), path).toContain(' 404 ');
    }
  } finally {
    server.close();
    rmSync(folder, { recursive: true, force: true });
  }
});
