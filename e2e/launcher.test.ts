import { once } from 'node:events';
import { copyFileSync, mkdirSync, readdirSync, readFileSync, symlinkSync } from 'node:fs';
import { createServer } from 'node:net';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { type App, startApp } from './harness/app.ts';
import { until } from './harness/page.ts';

const root = join(import.meta.dirname, '..');

/** The program of this work tree as an installed copy has it: started by the launcher, which starts the engine ahead of it. */
async function startInstalled(): Promise<App> {
  const app = await startApp({ start: false });
  const version = join(app.home, 'installed/versions/1.0.0');
  mkdirSync(version, { recursive: true });
  copyFileSync(join(root, 'src/main/updates/launcher.sh'), join(version, 'quib-vantle'));
  for (const name of ['src', 'node_modules']) symlinkSync(join(root, name), join(version, name));
  symlinkSync('versions/1.0.0', join(app.home, 'installed/current'));
  app.program = ['sh', join(version, 'quib-vantle')];
  await app.start(); // from the second one on it is known how
  await app.window();
  await app.stop();
  return app;
}

/** Who started the engine. */
function starter(app: App): 'launcher' | 'program' {
  const engine = app.processes().find((pid) => {
    const line = readFileSync(`/proc/${pid}/cmdline`, 'utf8');
    return line.includes('--remote-debugging-pipe') && !line.includes('--type=');
  });
  const parent = / \w (\d+)/.exec(readFileSync(`/proc/${engine}/stat`, 'utf8').replace(/^.*\)/, ''))![1];
  return Number(parent) === app.pid ? 'launcher' : 'program';
}

/** An engine that has to make room is there for a moment. */
async function startAgain(app: App): Promise<void> {
  app.output = '';
  await app.start();
  await until(() => app.output.includes('shell did-finish-load'), 'the window');
}

/** Another test may have taken the browser's port meanwhile; then the next start is a quick one. */
async function startQuickly(app: App): Promise<void> {
  for (let tries = 3; ; await app.stop()) {
    await startAgain(app);
    if (starter(app) === 'launcher' || --tries === 0) return;
  }
}

test('the launcher has the engine ready, which ends with the browser, however that ends', async () => {
  await using app = await startInstalled();
  await startQuickly(app);
  expect([starter(app), readdirSync(join(app.userData, 'engine')).filter((name) => /^pipe/.test(name))]).toEqual([
    'launcher',
    [],
  ]);
  await app.stop();
  expect(app.processes()).toEqual([]);

  for (const title of ['Second', 'Third']) app.launch([`https://alpha.test/page?title=${title}`]);
  await until(
    () => ['Second', 'Third'].every((title) => app.read('dock-store.json')!.includes(`title=${title}`)),
    'both pages in the browser that was quicker',
  );
  app.killAll();
  await until(() => app.processes().length === 0, 'the end of the engine');
});

test('an engine that was started another way than it is wanted now makes room for the right one', async () => {
  await using app = await startInstalled();
  const port = Number(/vantle\.localhost:8910 127\.0\.0\.1:(\d+)/.exec(app.read('engine/vantle-start')!)![1]);
  const stranger = createServer().listen(port, '127.0.0.1');
  await once(stranger, 'listening').catch(() => {}); // there is one already
  await startAgain(app);
  stranger.close();
  expect(starter(app)).toBe('program');
  await app.stop();
  await startQuickly(app);
  expect(starter(app)).toBe('launcher');
});
