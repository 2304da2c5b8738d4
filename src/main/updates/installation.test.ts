import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { copyFileSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { RESTART, RESTART_HIDDEN, START_OVER } from '../base/paths.ts';
import { Installation } from './installation.ts';

let home: string;
let installation: Installation;
beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'install-'));
  installation = new Installation(home);
});
afterEach(() => rmSync(home, { recursive: true, force: true }));

/** Adds a version whose program records how it was started, and then does as told. */
function add(version: string, does: string): void {
  const folder = join(home, 'versions', version);
  mkdirSync(join(folder, 'node_modules/node/bin'), { recursive: true });
  copyFileSync(join(import.meta.dirname, 'launcher.sh'), join(folder, 'quib-vantle'));
  writeFileSync(
    join(folder, 'node_modules/node/bin/node'),
    `#!/bin/sh\nshift 3\necho "${version}" "$@" >> "${home}/started"\nuse() { ln -sfn versions/${version} "${home}/previous"; ln -sfn versions/$1 "${home}/current"; }\n${does}\n`,
    { mode: 0o755 },
  );
}
const started = () => readFileSync(join(home, 'started'), 'utf8').trim().split('\n');
const launch = (...args: string[]): ChildProcess =>
  spawn('sh', [join(home, 'quib-vantle'), ...args], { stdio: 'ignore' });
const end = async (child: ChildProcess) => (await once(child, 'exit'))[0] as number;

test('an updated browser starts with the same windows, and without the original address', async () => {
  add('0', `use 1; exit ${START_OVER}`);
  add('1', `use 2; exit ${RESTART}`);
  add('2', `use 3; exit ${RESTART_HIDDEN}`);
  add('3', 'exit 0');
  installation.use('0');
  expect(await end(launch('--headless', 'https://a.test/'))).toBe(0);
  const args = '--headless https://a.test/';
  expect(started()).toEqual([`0 ${args}`, `1 ${args}`, '2 --headless', '3 --headless --background']);
});

test('an update that exits with an error is rolled back, unless it has already proven itself', async () => {
  add('1', '[ -e "$0.again" ] && exit 0; touch "$0.again"; use 2; exit 75');
  add('2', 'exit 1');
  installation.use('1');
  expect(await end(launch())).toBe(0);
  expect(started()).toEqual(['1 ', '2 ', '1 '].map((line) => line.trim()));
  expect(['current', 'previous', 'failed'].map((link) => installation.named(link as 'current'))).toEqual([
    '1',
    null,
    '2',
  ]);

  installation.use('2');
  await installation.settle('1'); // another browser that still runs the old version
  expect(installation.named('previous')).toBe('1');
  await installation.settle('2');
  expect(readdirSync(installation.versions)).toEqual(['2']);
  expect(await end(launch())).toBe(1);
});

test('an update that hangs is rolled back', async () => {
  add('1', '[ -e "$0.again" ] && exit 0; touch "$0.again"; use 2; exit 75');
  add('2', 'exec /bin/sleep 100');
  installation.use('1');
  mkdirSync(join(home, 'bin'));
  writeFileSync(join(home, 'bin/sleep'), '#!/bin/sh\nexec /bin/sleep 0.1\n', { mode: 0o755 });
  const env = { PATH: `${home}/bin:${process.env.PATH}` };
  expect(await end(spawn('sh', [join(home, 'quib-vantle')], { env }))).toBe(0);
  expect(started()).toEqual(['1', '2', '1']);
  expect(installation.named('failed')).toBe('2');
});

test('ending the launcher ends the program gracefully', async () => {
  add('1', 'trap "sleep 0.1; exit 3" TERM; while :; do sleep 0.01; done');
  installation.use('1');
  const child = launch();
  await vi.waitFor(started, 10_000);
  child.kill('SIGTERM');
  expect(await end(child)).toBe(3);
});
