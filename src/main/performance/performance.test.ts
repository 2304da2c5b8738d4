/*
 * Runs a started main process with simulated guest pages, makes them hang and crash, and checks
 * both outputs of that path: the requests handed to the mocked `postJson` and the lines in the log
 * ring. Three guests separate the cases: a page of the service, a page of a foreign site and a
 * service page in a private window.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { postJson } from '../base/http.ts';
import { recentLogs } from '../base/ulog.ts';
import { startMain } from '../shell/testing/main.ts';

vi.mock('../base/http.ts');
afterEach(() => vi.mocked(postJson).mockReset());

test('a hung page of our service is reported once, without secrets, and others are only logged', async () => {
  await using main = startMain();
  const window = await main.open();
  const { cookies } = main.platform.sessions.default;
  await cookies.set({ url: 'https://quibnet.test', name: 'auth_token', value: 'mine', domain: '.quibnet.test' });
  const ours = main.platform.guest(window, 'https://notes.quibnet.test/list?secret=1');
  const other = main.platform.guest(window, 'https://site.test/a?b');
  const secret = await main.open({ privateSessionId: crypto.randomUUID(), privacy: { private: true } });
  const unseen = main.platform.guest(secret, 'https://notes.quibnet.test/');
  // The second round posts nothing more for `ours`, whose flag is set, but logs `other` again,
  // because only reported pages set it.
  for (const event of ['unresponsive', 'unresponsive'] as const)
    for (const page of [ours, other, unseen]) page.emit(event);
  // Ends the hang, so the crash counts as new.
  ours.emit('responsive');
  ours.emit('gone', { reason: 'crashed' });

  const reports = () =>
    vi
      .mocked(postJson)
      .mock.calls.filter(([address]) => address.includes('perfSnapshot'))
      .map(([address, { input }, options]: any[]) => [address, input.trigger, input.url, options.token]);
  const to = 'https://notes.quibnet.test/api/perfSnapshotCaptureNoAuth';
  const page = 'https://notes.quibnet.test/list';
  // Polled because the cookie is looked up asynchronously before each post.
  await expect.poll(reports).toEqual([
    [to, 'renderer-unresponsive', page, 'mine'],
    [to, 'renderer-gone', page, 'mine'],
  ]);
  const lines = recentLogs(200).filter(({ tag }) => tag === 'perf-orchestrator');
  const unknown = '[perf] renderer-unresponsive https://site.test/a (unattributable origin — not reported)';
  expect(lines.map(({ message }) => message)).toEqual([
    `[perf] renderer-unresponsive ${page}`,
    unknown,
    unknown,
    `[perf] renderer-gone ${page}`,
  ]);
});
