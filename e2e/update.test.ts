import { execFile } from 'node:child_process';
import { cpSync, mkdtempSync, readdirSync, readlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { expect, test } from 'vitest';
import { signed } from '../service/signing.ts';
import { install, makeRelease } from '../scripts/release.ts';
import { takeInstance } from '../src/platform/desktop/single-instance.ts';
import { Installation } from '../src/main/updates/installation.ts';
import { processesNaming, startApp } from './harness/app.ts';
import { openTab, pickInPalette, until } from './harness/page.ts';

test('an installed copy rejects a damaged update, and restores its tabs after a valid one', async () => {
  const releases = mkdtempSync(join(tmpdir(), 'releases-'));
  const env = { QUIB_FULL_GRANT_ORIGINS: 'https://notes.quibnet.test' };
  await using app = await startApp({ start: false, releases, env });
  const home = join(app.home, 'installed');
  const offer = (version: string, folder = releases) => makeRelease({ folder, version, packaged: false });
  await install(await offer('1.0.0', app.home), home, '1.0.0');
  expect(await ownService(home)).toContain('<svg');
  app.program = [join(home, 'quib-vantle')];

  writeFileSync(join(releases, 'spoilt.tar.zst'), 'spoilt');
  const { platform, arch } = process;
  const note = { kind: 'release', version: '1.1.0', platform, arch, url: 'spoilt.tar.zst', size: 6, unpacked: 9 };
  writeFileSync(join(releases, 'spoilt.json'), JSON.stringify(signed({ ...note, sha256: '0'.repeat(64) })));
  await app.start(['--url=https://alpha.test/page?title=First']);
  const frame = await app.window();
  await app.tab('title=First'); // otherwise it could come to the front instead of the new tab
  await openTab(frame, 'https://alpha.test/page?title=Second');
  await app.tab('title=Second');
  await frame.until(
    "document.querySelector('[data-id=toast-update]')?.innerText.includes('v1.1.0 could not be installed')",
  );
  expect([readlinkSync(join(home, 'current')), readdirSync(join(home, 'versions'))]).toEqual([
    'versions/1.0.0',
    ['1.0.0'],
  ]);

  await offer('1.2.0');
  await pickInPalette(frame, 'check for updates');
  expect(await app.answer('Later')).toContain('quibnet 1.2.0 is available (you have 1.0.0).');
  await frame.press('Control+Shift+N');
  const secret = await app.window(1);
  await frame.click('text=Restart now');
  expect(await app.answer('Cancel')).toContain('Private windows will close and can’t be restored.');
  expect(await app.windows()).toHaveLength(2);
  await secret.press('Control+Shift+W');
  await until(async () => (await app.windows()).length === 1, 'the end of the private window');
  await frame.click('text=Restart now');
  await until(() => app.output.split('app ready').length > 2, 'the new version');
  await app.followRestart();

  const after = await app.window();
  await app.tab('title=Second');
  await after.until("['First', 'Second'].every((title) => document.body.innerText.includes(title))");
  expect(await after.run("vantle.invoke('menu-info').then(({ version }) => version)")).toBe('1.2.0');
  await until(() => readdirSync(join(home, 'versions')).join() === '1.2.0', 'the old version to be removed');
  expect(app.output).toContain('"reconcile":"success","from":"1.0.0","target":"1.2.0"');

  // Terminals need a native module, built for each system.
  await openTab(after, 'notes.quibnet.test');
  const inTerminal = "QuibNative.invoke('terminal.run', { cmd: 'sh', args: ['-c', 'test -t 0 && exit 7'] })";
  expect(await (await app.tab('notes.quibnet.test')).run(inTerminal)).toMatchObject({ exitCode: 7 });

  // Someone clicks a link while the browser is still quitting to install an update.
  await app.stop();
  const quitting = await takeInstance(app.userData, { args: [], cwd: home });
  quitting!.refuseLaunches();
  const started = app.start(['--url=https://alpha.test/page?title=Clicked']);
  const versions = join(home, 'versions');
  await until(() => processesNaming(join(versions, '1.2.0/src')).length > 0, 'the waiting launch');
  cpSync(join(versions, '1.2.0'), join(versions, '1.3.0'), { recursive: true });
  writeFileSync(join(versions, '1.3.0/package.json'), '{"version":"1.3.0","type":"module"}');
  new Installation(home).use('1.3.0');
  quitting!.release();
  await started;
  await until(() => processesNaming(join(versions, '1.3.0/src')).length > 0, 'the new version');
  await app.followRestart();
  await app.tab('title=Clicked');
  expect(await (await app.window()).run("vantle.invoke('menu-info').then(({ version }) => version)")).toBe('1.3.0');
});

/** An installed copy brings its own service with everything it needs: here, the icon of one of its apps. */
async function ownService(home: string): Promise<string> {
  const version = join(home, 'current');
  const script = `import('${version}/service/apps.ts').then(({ tile }) => tile('mail', 'red')).then(console.log)`;
  const { stdout } = await promisify(execFile)(join(version, 'node_modules/node/bin/node'), ['-e', script]);
  return stdout;
}
