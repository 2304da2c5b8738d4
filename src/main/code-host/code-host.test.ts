/*
 * Tests signing in to the code host in three parts: the polling loop with scripted replies and a
 * fake `sleep`, `GitHubAuth` against a local HTTP server, and the environment that `githubAuthEnv`
 * gives to a real `git`. The server plays the code host, while the keyring and the sign-in window
 * are fakes. Each test gets its own `userData` folder, so a token stored by one is not found by
 * the next.
 */
import { spawnSync } from 'node:child_process';
import { existsSync, mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { Secrets } from '../../platform/index.ts';
import { pollDeviceToken } from './device-flow.ts';
import { GitHubAuth, type GitHubAuthOptions, githubAuthEnv } from './github-auth.ts';

/**
 * Waits are in seconds. Each poll is preceded by a wait, so even a single reply means one wait of
 * 5. A `slow_down` without an interval and a lost connection both lengthen the next wait from 5 to
 * 10.
 */
const ways: [what: string, replies: (object | Error)[], slept: number[], outcome: string][] = [
  ['asks again while the user is busy', [{ error: 'authorization_pending' }, { access_token: 'T' }], [5, 5], 'T'],
  ['slows down as requested', [{ error: 'slow_down', interval: 10 }, { access_token: 'T' }], [5, 10], 'T'],
  ['slows down without a given interval', [{ error: 'slow_down' }, { access_token: 'T' }], [5, 10], 'T'],
  ['survives a lost connection', [new Error('offline'), { access_token: 'T' }], [5, 10], 'T'],
  ['ends when the user declines', [{ error: 'access_denied' }], [5], 'device-flow: access_denied'],
  ['ends after an unknown response', [{}], [5], 'device-flow: unknown error'],
];
test.each(ways)('polling for a token %s', async (_, replies, slept, outcome) => {
  const sleep = vi.fn(async (_ms: number) => {});
  const post = async () => {
    const reply = replies.shift()!;
    if (reply instanceof Error) throw reply;
    return reply as Record<string, unknown>;
  };
  const token = await pollDeviceToken({ post, sleep }, { deviceCode: 'D', interval: 5 }).catch(
    ({ message }) => message,
  );
  expect([token, sleep.mock.calls.flat()]).toEqual([outcome, slept.map((seconds) => seconds * 1000)]);
});

let userData: string;
beforeEach(() => {
  userData = mkdtempSync(join(tmpdir(), 'code-'));
});
afterEach(() => rmSync(userData, { recursive: true }));

const keyring: Secrets = {
  available: true,
  backend: 'test',
  // Reverses the text so that the stored file does not contain the token itself: `secret` becomes
  // `sealed terces`. `decrypt` cuts off the 7 characters of the prefix and reverses the rest.
  encrypt: (secret) => Buffer.from(`sealed ${[...secret].reverse().join('')}`),
  decrypt: (sealed) => [...Buffer.from(sealed).toString().slice(7)].reverse().join(''),
};
const noKeyring: Secrets = {
  available: false,
  backend: '',
  encrypt() {
    throw new Error('unavailable');
  },
  decrypt() {
    throw new Error('unavailable');
  },
};

/** `token` is what the code host returns in the end; null means that nobody enters the code. */
async function codeHost(token: string | null) {
  // The handler uses `asked`, which is declared further down. This works because no request can
  // arrive before `listen` is called.
  const server = createServer(async (request, response) => {
    asked.push([request.url!, JSON.parse(await text(request))]);
    // The interval is in seconds, so the tests poll about every 10 milliseconds.
    const start = { device_code: 'D', user_code: 'AB-CD', interval: 0.01 };
    const reply = token ? { access_token: token } : { error: 'authorization_pending' };
    response.end(JSON.stringify(request.url === '/login/device/code' ? start : reply));
  });
  const asked: [string, object][] = [];
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  const origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const opened: string[] = [];
  // Resolved either by the user closing the window (`closeWindow`) or by the code under test
  // (`close`). A second resolve has no effect.
  const closed = Promise.withResolvers<null>();
  const openWindow = vi.fn(async () => ({ answer: closed.promise, on() {}, close: () => closed.resolve(null) }));
  const options = (secrets: Secrets) =>
    ({
      userData,
      secrets,
      settings: { codeHost: origin, codeHostClient: 'C', codeHostScopes: 'repo' },
      system: { openExternal: async (url: string) => void opened.push(url) },
      openWindow,
    }) as unknown as GitHubAuthOptions;
  return {
    options,
    asked,
    opened,
    openWindow,
    closeWindow: () => closed.resolve(null),
    [Symbol.dispose]: () => void server.close(),
  };
}

test('concurrent callers share one sign-in, and the stored token needs the keyring', async () => {
  using host = await codeHost('secret');
  const auth = new GitHubAuth(host.options(keyring));
  // Both calls start before a token exists, so the second must join the first sign-in rather than
  // open another window.
  expect(await Promise.all([auth.ensureToken(), auth.ensureToken()])).toEqual(['secret', 'secret']);
  expect(host.openWindow).toHaveBeenCalledOnce();
  expect(host.opened).toEqual([expect.stringMatching(/\/login\/device$/)]);
  expect(host.asked[0]).toEqual(['/login/device/code', { client_id: 'C', scope: 'repo' }]);

  const file = join(userData, 'github-token.bin');
  expect(readFileSync(file, 'utf8')).not.toContain('secret');
  expect(new GitHubAuth(host.options(noKeyring)).getToken()).toBeNull();
  // A new object has not signed in itself, so its token can only come from the file.
  const later = new GitHubAuth(host.options(keyring));
  expect(await later.ensureToken()).toBe('secret');
  expect(host.openWindow).toHaveBeenCalledOnce();
  later.clearToken();
  expect([later.hasToken(), existsSync(file)]).toEqual([false, false]);
});

test('closing the window cancels the sign-in, and without a keyring nothing is saved', async () => {
  using host = await codeHost(null);
  const signIn = new GitHubAuth(host.options(keyring)).ensureToken();
  // One request for the code and at least two polls, so the window is closed in the middle of
  // polling.
  await vi.waitFor(() => expect(host.asked.length).toBeGreaterThan(2));
  host.closeWindow();
  expect(await signIn).toBeNull();

  using other = await codeHost('secret');
  expect(await new GitHubAuth(other.options(noKeyring)).ensureToken()).toBe('secret');
  expect(existsSync(join(userData, 'github-token.bin'))).toBe(false);
});

test('git gets the token only for the code host', () => {
  // `git` gets only these variables. `HOME` in the temporary folder keeps the developer's own
  // global configuration out, and with terminal prompts off it fails instead of waiting when it
  // finds no credential.
  const ask = (host: string) =>
    spawnSync('git', ['credential', 'fill'], {
      input: `protocol=https\nhost=${host}\n\n`,
      encoding: 'utf8',
      env: {
        PATH: process.env.PATH,
        HOME: userData,
        GIT_TERMINAL_PROMPT: '0',
        ...githubAuthEnv('T', 'https://code.test'),
      },
    }).stdout;
  expect(ask('code.test')).toContain('username=x-access-token\npassword=T\n');
  // A longer name that starts with the host, an unrelated host, and a subdomain: only the exact
  // host counts.
  for (const host of ['code.test.evil.test', 'evil.test', 'www.code.test']) expect(ask(host)).not.toContain('password');
});
