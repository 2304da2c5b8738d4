import { spawn } from 'node:child_process';
import { existsSync, mkdirSync, mkdtempSync, readdirSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { hostname, tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, expect, onTestFinished, test, vi } from 'vitest';
import { isPageGone } from '../errors.ts';
import type { Window } from '../window.ts';
import { Connection } from './connection.ts';
import { startEngine } from './engine.ts';
import { isRunning, languagesOf } from './engine-profile.ts';
import { knownOrigin, originNote } from './head-start.ts';
import { serveSite, startTestPlatform } from './testing/site.ts';

type Platform = Awaited<ReturnType<typeof startTestPlatform>>;

const folders: string[] = [];
const folder = () => {
  folders.push(mkdtempSync(join(tmpdir(), 'quib-engine-')));
  return folders.at(-1)!;
};
afterEach(() => {
  for (const path of folders.splice(0)) rmSync(path, { recursive: true, force: true });
});

test('a crashed engine restarts and restores its windows with their IDs and positions', async () => {
  const platform = await startTestPlatform();
  try {
    const told: string[] = [];
    const meanwhile: Window[] = [];
    platform.engine.on('died', () => {
      told.push('died');
      meanwhile.push(platform.openWindow());
    });
    platform.engine.on('restarted', () => told.push('restarted'));
    const window = platform.openWindow();
    window.on('closed', () => told.push('closed'));
    const { id } = window.contents;
    await window.contents.run('1');
    window.setBounds({ x: 40, y: 50, width: 900, height: 600 });
    await expect.poll(() => window.bounds.width, { timeout: 10_000 }).toBe(900);
    const waiting = window.contents.run('new Promise(() => {})').catch((error) => isPageGone(error));
    const browser = (await platform.processes()).find(({ type }) => type === 'browser')!;
    process.kill(browser.pid, 'SIGKILL');
    expect(await waiting).toBe(true);
    await expect.poll(() => told, { timeout: 20_000 }).toEqual(['died', 'restarted']);
    expect(await window.contents.run('typeof vantleBoot')).toBe('object');
    expect([window.contents.id, window.bounds]).toEqual([id, { x: 40, y: 50, width: 900, height: 600 }]);
    expect(await meanwhile[0]!.contents.run('typeof vantleBoot')).toBe('object');
  } finally {
    await platform.end();
  }
}, 90_000);

test('a lone sign-in window also survives an engine crash and reloads its page', async () => {
  const site = await serveSite({ '/sign-in': '<title>Sign in</title>' });
  const platform = await startTestPlatform();
  try {
    const told: string[] = [];
    platform.windows.on('all-closed', () => told.push('all-closed'));
    const window = await platform.windows.openPage({
      title: 'Sign in',
      url: `${site.origin}/sign-in`,
      width: 460,
      height: 680,
      session: platform.sessions.default,
    });
    await expect.poll(() => window.contents.title, { timeout: 10_000 }).toBe('Sign in');
    const { id } = window.contents;
    process.kill((await platform.processes()).find(({ type }) => type === 'browser')!.pid, 'SIGKILL');
    await expect
      .poll(() => [window.contents.id > id, window.contents.title], { timeout: 60_000 })
      .toEqual([true, 'Sign in']);
    expect([told, window.destroyed]).toEqual([[], false]);
    window.close();
    await expect.poll(() => told, { timeout: 10_000 }).toEqual(['all-closed']);
  } finally {
    await platform.end();
    site.close();
  }
}, 150_000);

test.each([
  ['a window', /^Page\.(enable|addScript)/, (platform: Platform) => platform.openWindow()],
  [
    'a sign-in window',
    /^Page\.addScript/,
    (platform: Platform) =>
      platform.windows.openPage({
        title: 'Sign in',
        url: 'data:text/html,<script>vantleBoot = {}</script>',
        width: 460,
        height: 680,
        session: platform.sessions.default,
      }),
  ],
])(
  '%s is reloaded if the engine lost its setup, even before it reported the page',
  async (_, commands, open) => {
    const platform = await startTestPlatform();
    const originalSend = Connection.prototype.send;
    const send = vi.spyOn(Connection.prototype, 'send');
    try {
      let forgotten = 0;
      send.mockImplementation(function (this: Connection, method, params, sessionId) {
        if (sessionId && commands.test(method) && ++forgotten <= 3) return Promise.resolve({});
        return originalSend.call(this, method, params, sessionId);
      });
      const window = await open(platform);
      await expect
        .poll(() => window.contents.run('typeof vantleBoot').catch(() => null), { timeout: 15_000 })
        .toBe('object');
      expect(forgotten).toBeGreaterThan(3);
    } finally {
      send.mockRestore();
      await platform.end();
    }
  },
  60_000,
);

test.each([
  ['a folder', null],
  ['damaged', 'isolated-app://damaged'],
  ['about an app that the engine does not have', `isolated-app://${'a'.repeat(56)}`],
  ['the same, while signed out', `isolated-app://${'a'.repeat(56)}`, true],
])(
  'the browser starts even if the note about its installed page is %s',
  async (_, note, isSignedOut = false) => {
    const userData = folder();
    const place = originNote(join(userData, 'engine'));
    mkdirSync(note === null ? place : dirname(place), { recursive: true });
    if (note !== null) writeFileSync(place, note);
    const platform = await startTestPlatform({ userData });
    try {
      if (isSignedOut) {
        const page = { title: 'Sign in', url: 'about:blank', width: 460, height: 680 };
        const gate = await platform.windows.openPage({ ...page, session: platform.sessions.default });
        expect(await gate.contents.run('innerWidth > 0')).toBe(true);
      } else expect(await platform.openWindow().contents.run('typeof vantleBoot')).toBe('object');
      expect([null, note]).not.toContain(knownOrigin(dirname(place)));
    } finally {
      await platform.end();
    }
  },
  90_000,
);

test('killing the main process also ends the engine', async () => {
  const profile = folder();
  const child = spawn(process.execPath, [
    '--input-type=module',
    '-e',
    `
    import { startEngine } from ${JSON.stringify(new URL('./engine.ts', import.meta.url).href)};
    console.log((await startEngine({ profile: ${JSON.stringify(profile)}, headless: true, hostRules: [], switches: [] })).pid);`,
  ]);
  const pid = Number(await new Promise((resolve) => child.stdout.once('data', resolve)));
  expect(isRunning(pid)).toBe(true);
  child.kill('SIGKILL');
  await expect.poll(() => isRunning(pid), { timeout: 15_000 }).toBe(false);
}, 60_000);

test.each([
  [
    'a profile in use',
    (profile: string) => {
      const code = 'setTimeout(() => {}, 60_000)';
      const other = spawn(process.execPath, ['-e', code, '--', `--user-data-dir=${profile}`]);
      onTestFinished(() => void other.kill());
      symlinkSync(`${hostname()}-${other.pid}`, join(profile, 'SingletonLock'));
    },
    {},
    /in use by another running browser/,
  ],
  [
    'a program that exits at once, and not the stale lock with a reused process ID,',
    (profile: string) => symlinkSync(`${hostname()}-${process.ppid}`, join(profile, 'SingletonLock')),
    { version: '' },
    /exited right after starting/,
  ],
  ['an old version', () => {}, { version: '120.0.1.2' }, /Chromium 120\.0\.1\.2 is too old/],
  ['a program that exits at once', () => {}, { version: '' }, /exited right after starting/],
])(
  '%s is reported in one sentence',
  async (_name, prepare, { version }: { version?: string }, message) => {
    const profile = folder();
    prepare(profile);
    const before = readdirSync(profile);
    const program = join(folder(), 'chromium');
    const answer = JSON.stringify({ id: 1, result: { product: `Chrome/${version}` } });
    writeFileSync(
      program,
      `#!/bin/sh\n${version ? `printf '%s\\0' '${answer}' >&4; cat <&3 >/dev/null` : 'exit 3'}\n`,
      { mode: 0o755 },
    );
    await expect(startEngine({ profile, headless: true, hostRules: [], switches: [], program })).rejects.toThrow(
      message,
    );
    if (version === undefined) expect(readdirSync(profile)).toEqual(before);
    expect(existsSync(profile)).toBe(true);
  },
  20_000,
);

test.each([
  [{ LANG: 'de_DE.UTF-8' }, 'de-DE,de,en-US,en'],
  [{ LANG: 'en_GB.UTF-8', LANGUAGE: 'en_GB:en' }, 'en-GB,en-US,en'],
  [{ LANG: 'de_DE.UTF-8', LC_ALL: 'ja_JP.eucJP', LANGUAGE: 'ja:de' }, 'ja,de,ja-JP,en-US,en'],
  [{ LANG: 'C.UTF-8', LANGUAGE: 'de' }, null],
])('pages are requested in the languages of the desktop: %j', (env, languages) => {
  expect(languagesOf(env as unknown as NodeJS.ProcessEnv)).toBe(languages);
});
