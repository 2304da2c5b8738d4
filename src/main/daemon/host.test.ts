import { mkdirSync, mkdtempSync, realpathSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, expect, test } from 'vitest';
import { browserApi, createBrowserHost } from '../../shared/host/in-page.ts';
import type { HostSpawnOptions, QuibHost } from '../../shared/host/types.ts';
import type { Caller } from '../calls/index.ts';
import { startMain } from '../shell/testing/main.ts';
import { createNodeHost, getHost, setDefaultHost } from './host.ts';
import { rights } from './rights.ts';

let ends = new AsyncDisposableStack();
afterEach(async () => {
  await ends.disposeAsync();
  ends = new AsyncDisposableStack();
});

/** The host for a page whose app was granted all files and "bash". */
function pageHost(): QuibHost {
  const main = startMain();
  ends.use(main);
  const { shell } = main;
  const origin = 'https://notes.quibnet.test';
  rights.of(shell).daemon.store.grant(origin, { fs: 'full', process: ['bash'] }, { forThisRun: true });
  const gone = new AbortController();
  const identity = shell.identities.default;
  const page = { url: `${origin}/` };
  const caller = { kind: 'page', page, identity, origin, gone: gone.signal, isPageItself: true } as unknown as Caller;
  return createBrowserHost(
    browserApi({
      // Messages between processes are copied.
      invoke: async (channel, payload) => shell.calls.call(caller, channel, JSON.parse(JSON.stringify(payload ?? {}))),
      subscribe: (event, hear) => shell.calls.follow(caller, event, async (news) => hear(news)),
    }),
  );
}

const ended = ({ process }: QuibHost, script: string, options?: HostSpawnOptions) =>
  new Promise<{ code: number | null; said: string; pid: boolean }>((resolve, reject) => {
    const child = process.spawn('bash', ['-c', script], options);
    let said = '';
    child.onStdout((chunk) => (said += chunk));
    child.onStderr((chunk) => (said += `!${chunk}`));
    child.onError(reject);
    child.onExit((code) => resolve({ code, said, pid: child.pid !== null }));
    child.stdin?.write('given\n');
    child.stdin?.end();
  });

test.each([
  ['of a program', createNodeHost],
  ['of a page', pageHost],
])('the host %s reads and writes files, and runs programs', async (_name, make) => {
  const host = make();
  const folder = realpathSync(mkdtempSync(join(tmpdir(), 'host-')));
  ends.defer(() => rmSync(folder, { recursive: true }));
  mkdirSync(join(folder, 'real'));
  symlinkSync('real', join(folder, 'link'));
  const file = join(folder, 'link/über.bin');
  const bytes = Uint8Array.from({ length: 70_000 }, (_, at) => at % 256);

  await host.fs.writeFileBytes(file, bytes);
  expect(Buffer.compare(await host.fs.readFileBytes(join(folder, 'real/über.bin')), bytes)).toBe(0);
  expect(await host.fs.stat(join(folder, 'link'))).toMatchObject({ isDirectory: true, isSymbolicLink: false });
  expect(await host.fs.readdir(join(folder, 'link'))).toMatchObject([{ name: 'über.bin', isFile: true }]);
  await host.fs.rm(join(folder, 'link'));
  expect([await host.fs.exists(join(folder, 'link')), await host.fs.exists(join(folder, 'real'))]).toEqual([
    false,
    true,
  ]);
  await expect(host.fs.readFile(join(folder, 'none'))).rejects.toMatchObject({ code: 'ENOENT' });

  const env = { GIVEN: 'yes', HOME: undefined };
  expect(
    await ended(host, 'read -r word; echo "$word ${GIVEN} ${HOME-homeless}"; exit 3', { cwd: folder, env }),
  ).toEqual({
    code: 3,
    said: 'given yes homeless\n',
    pid: true,
  });
  const stop = new AbortController();
  const asleep = ended(host, 'sleep 1000', { cwd: folder, signal: stop.signal });
  stop.abort();
  expect((await asleep).said).toBe('');
});

test('a program gets only the given environment, or ours if none is given', async () => {
  const said = async (env?: Record<string, string>) =>
    (await ended(createNodeHost(), 'echo "${HOME-homeless}"', { env, replaceEnv: true })).said.trim();
  expect([await said({ GIVEN: 'yes' }), await said()]).toEqual(['homeless', process.env.HOME]);
});

test.each([undefined, '0'])("bash at shell level %s does not run the user's startup files", async (SHLVL) => {
  const home = mkdtempSync(join(tmpdir(), 'host-'));
  ends.defer(() => rmSync(home, { recursive: true }));
  writeFileSync(join(home, '.bashrc'), 'echo Welcome\n');
  const { said } = await ended(createNodeHost(), 'echo done', { env: { HOME: home, SHLVL } });
  expect(said).toBe('done\n');
});

test('a refused or missing program reports an error, and background processes do not delay its exit', async () => {
  const failure = ({ process }: QuibHost, command: string) =>
    new Promise<Error>((resolve) => process.spawn(command, []).onError(resolve));
  expect(await failure(pageHost(), 'node')).toMatchObject({ code: 'not-granted' });
  expect(await failure(createNodeHost(), 'no-such-program')).toMatchObject({ code: 'ENOENT' });

  const child = createNodeHost().process.spawn('bash', ['-c', 'sleep 1000 & echo $!']);
  const sleeper = new Promise<number>((resolve) => child.onStdout((chunk) => resolve(Number(chunk))));
  const whole = new Promise<void>((resolve) => child.onExit(() => resolve()));
  await new Promise<void>((resolve) => child.onProcessExit(() => resolve()));
  const pid = await sleeper; // before the rest of the output is dropped
  child.closeStdio();
  await whole;
  globalThis.process.kill(pid);
});

test("a tool uses the host it is given, or this process's host by default", () => {
  const given = createNodeHost();
  const standard = getHost();
  expect([getHost({ host: given }), getHost({})]).toEqual([given, standard]);
  setDefaultHost(given);
  expect(getHost()).toBe(given);
  setDefaultHost(standard);
});
