import { once } from 'node:events';
import { copyFileSync, mkdirSync, readdirSync, readFileSync, symlinkSync } from 'node:fs';
import { createServer } from 'node:net';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { type App, startApp } from './harness/app.ts';
import { until } from './harness/page.ts';

const root = join(import.meta.dirname, '..');

/** This work tree set up like an installed copy: the launcher starts the engine ahead of the program. */
async function startInstalled(): Promise<App> {
  const app = await startApp({ start: false });
  const version = join(app.home, 'installed/versions/1.0.0');
  mkdirSync(version, { recursive: true });
  copyFileSync(join(root, 'src/main/updates/launcher.sh'), join(version, 'quib-vantle'));
  for (const name of ['src', 'node_modules']) symlinkSync(join(root, name), join(version, name));
  symlinkSync('versions/1.0.0', join(app.home, 'installed/current'));
  app.program = ['sh', join(version, 'quib-vantle')];
  await app.start(); // the first start records how to start the engine
  await app.window();
  await app.stop();
  return app;
}

/** Which of them started the engine. */
function starter(app: App): 'launcher' | 'program' {
  const engine = app.processes().find((pid) => {
    const line = readFileSync(`/proc/${pid}/cmdline`, 'utf8');
    return line.includes('--remote-debugging-pipe') && !line.includes('--type=');
  });
  const parent = / \w (\d+)/.exec(readFileSync(`/proc/${engine}/stat`, 'utf8').replace(/^.*\)/, ''))![1];
  return Number(parent) === app.pid ? 'launcher' : 'program';
}

/** Waits for the window, since an engine about to be replaced also runs for a moment. */
async function startAgain(app: App): Promise<void> {
  app.output = '';
  await app.start();
  await until(() => app.output.includes('shell did-finish-load'), 'the window');
}

/** Retries, since another test may have taken the browser's port; the next start is then a quick one. */
async function startQuickly(app: App): Promise<void> {
  for (let tries = 3; ; await app.stop()) {
    await startAgain(app);
    if (starter(app) === 'launcher' || --tries === 0) return;
  }
}

test('the launcher starts the engine ahead of time, and the engine always ends with the browser', async () => {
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

test('an engine started with outdated options is replaced', async () => {
  await using app = await startInstalled();
  const port = Number(/vantle\.localhost:8910 127\.0\.0\.1:(\d+)/.exec(app.read('engine/vantle-start')!)![1]);
  const stranger = createServer().listen(port, '127.0.0.1');
  await once(stranger, 'listening').catch(() => {}); // the port is already taken, which is just as good
  await startAgain(app);
  stranger.close();
  expect(starter(app)).toBe('program');
  await app.stop();
  await startQuickly(app);
  expect(starter(app)).toBe('launcher');
});
