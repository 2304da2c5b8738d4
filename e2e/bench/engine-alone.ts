/**
 * The engine as our browser starts it, without our browser: the same program, switches and app, but the app's page holds nothing than the
 * visited one, and no process of ours runs. What our browser needs above this is its own doing.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import { readFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { Writable } from 'node:stream';
import { join } from 'node:path';
import { lastStart } from '../../src/platform/chromium/early-engine.ts';
import { knownOrigin } from '../../src/platform/chromium/head-start.ts';
import { startApp } from '../harness/app.ts';
import type { Browser } from './browsers.ts';

const DIST = join(import.meta.dirname, '../../dist/chrome');
const SHELL_PAGE = '/chrome.html';

export async function openEngineAlone(): Promise<Browser> {
  const app = await startApp({ start: false, sites: { modern: true }, env: { QUIB_ADBLOCK: '0' } });
  await app.start(); // records how the engine is started
  await app.stop();
  const profile = join(app.userData, 'engine');
  const script = lastStart(profile);
  let visited = '';
  const server = createServer(({ url }, response) => {
    const path = new URL(url ?? '/', 'http://x').pathname;
    if (path !== SHELL_PAGE) {
      response.writeHead(200, { 'content-type': 'application/manifest+json' });
      return void response.end(readFileSync(join(DIST, path)));
    }
    response.writeHead(200, { 'content-type': 'text/html' });
    response.end(`<!doctype html><style>controlledframe { position: absolute; inset: 0; width: 100%; height: 100% }</style>
      <controlledframe partition="persist:default" src="${visited}"></controlledframe>`);
  }).listen(Number(/MAP vantle\.localhost:\d+ 127\.0\.0\.1:(\d+)/.exec(script)?.[1]), '127.0.0.1');
  let engine: ChildProcess | undefined;
  const tell = (id: number, method: string, params = {}) =>
    (engine!.stdio[3] as Writable).write(`${JSON.stringify({ id, method, params })}\0`);
  const stop = async () => {
    const ended = new Promise((resolve) => engine?.once('exit', resolve));
    tell(2, 'Browser.close');
    await ended;
    engine = undefined;
  };
  return {
    sites: app.sites,
    async start(path) {
      visited = `https://alpha.test${path}`;
      const env = { ...process.env, HOME: app.home, TMPDIR: app.home };
      engine = spawn('/bin/sh', ['-c', script], { stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'], env });
      const opened = new Promise((resolve) => engine!.stdio[4]!.on('data', resolve)); // drained, or the pipe would fill up
      tell(1, 'PWA.launch', { manifestId: `${knownOrigin(profile)}/` });
      await opened;
    },
    stop,
    page: () => Promise.reject(new Error('Nobody can look into the pages of the engine alone.')),
    settled: async () => {},
    processes: () => app.processes(),
    async [Symbol.asyncDispose]() {
      if (engine) await stop();
      server.close();
      await app[Symbol.asyncDispose]();
    },
  };
}
