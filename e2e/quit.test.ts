import { once } from 'node:events';
import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { startPrivateBus } from '../src/platform/desktop/testing/private-bus.ts';
import { type App, startApp } from './harness/app.ts';
import { signIn } from './harness/accounts.ts';
import { noKeyring } from './harness/keyring.ts';
import { until } from './harness/page.ts';

const exitCode = async (app: App, leave: () => unknown) => {
  const exited = once(app.main, 'exit');
  await leave();
  const [code] = await exited;
  return code as number | null;
};
/** The engine's temporary folders, which the application keeps in its home folder here. */
const leftBehind = (app: App) => readdirSync(app.home).filter((name) => name.includes('hromium'));

test.each<[string, (app: App) => unknown]>([
  ['closing the last window', async (app) => (await app.window()).send('Page.close')],
  ['logging out of the desktop', (app) => process.kill(app.pid, 'SIGTERM')],
  ['Ctrl+C in the terminal', (app) => process.kill(app.pid, 'SIGINT')],
])('%s ends all of the browser’s processes, and the page just opened is restored', async (_, leave) => {
  await using app = await startApp({ start: false });
  await app.start(['--url=https://alpha.test/page?title=Before']);
  const frame = await app.window();
  const page = await app.tab('title=Before');
  await expect.poll(() => app.read('dock-store.json'), { timeout: 20_000 }).toContain('"title":"Before"');
  await new Promise((resolve) => setTimeout(resolve, 300)); // no user leaves a page sooner
  await page.run("void setTimeout(() => { location.href = '/page?title=Last'; })");
  await frame.until("document.querySelector('[data-id=address]')?.innerText.includes('title=Last')");
  expect(await exitCode(app, () => leave(app))).toBe(0);
  expect([app.processes(), leftBehind(app)]).toEqual([[], []]);
  await app.stop();
  await app.start();
  await app.tab('title=Last');
  const history = readdirSync(join(app.userData, 'history')).map((name) => app.read(`history/${name}`));
  expect(history.join()).toContain('title=Last');
});

test('the engine is not started again if the desktop ends it together with the browser', async () => {
  await using app = await startApp();
  await app.window();
  expect(await exitCode(app, () => process.kill(-app.pid, 'SIGTERM'))).toBe(0);
  expect([app.processes(), leftBehind(app)]).toEqual([[], []]);
  expect(app.output).not.toContain('restarting it');
});

test('killing the main process leaves no processes behind, and the next start is normal', async () => {
  await using app = await startApp();
  await app.window();
  await app.kill();
  await expect.poll(() => app.processes()).toEqual([]);
  await app.start();
  await app.window();
  app.killAll();
  await app.stop();
  expect(leftBehind(app)).toHaveLength(1);
  await app.start();
  await app.window();
  await app.stop();
  expect(leftBehind(app)).toEqual([]);
});

test('after the engine is killed, the window returns with its page and full history', async () => {
  await using app = await startApp({ start: false });
  await app.start(['--url=https://alpha.test/page?title=Before']);
  const page = await app.tab('title=Before');
  await page.run("void setTimeout(() => { location.href = '/page?title=Last'; })");
  const saved = () => app.read('history/quib-browser-history-v1') ?? '';
  await until(() => saved().includes('title=Last'), 'the visit on the disk');
  await app.killEngine();
  await app.tab('title=Last');
  app.launch(['https://alpha.test/page?title=Next']);
  await until(() => saved().includes('title=Next'), 'the next visit');
  for (const title of ['Before', 'Last']) expect(saved()).toContain(`title=${title}`);
});

test.skipIf(noKeyring)(
  `cookies and the user’s sign-in survive a start at which the keyring does not open${noKeyring}`,
  async () => {
    await using cleanup = new AsyncDisposableStack();
    const desktop = cleanup.adopt(await startPrivateBus(), (bus) => bus.stop());
    await desktop.startKeyring();
    const app = cleanup.use(
      await startApp({
        person: null,
        args: ['--url=https://alpha.test/page?title=Own'],
        env: { DBUS_SESSION_BUS_ADDRESS: desktop.address },
      }),
    );
    await signIn(await app.tab('/oauth'), 'Ada');
    const isAdas = async () =>
      (await app.window()).until("document.querySelector('[data-id=sidebar-account-name]')?.innerText === 'Ada'");
    await isAdas();
    await (await app.tab('Own')).run("document.cookie = 'who=Ada; max-age=9999'; 0");
    await app.stop();
    await desktop.stopKeyring();
    await app.start();
    expect(await (await app.tab('Own')).run('document.cookie')).toBe('');
    await (await app.window()).until("document.body.innerText.includes('Sites have signed you out')");
    await app.stop();
    await desktop.startKeyring();
    await app.start();
    expect(await (await app.tab('Own')).run('document.cookie')).toBe('who=Ada');
    await isAdas();
  },
);
