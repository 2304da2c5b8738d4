/*
 * Checks the log through its exported functions: how addresses are shortened, and which entries
 * reach a remote debug session. Fake timers stand in for the delay before a batch is sent, and a
 * silent `console.log` keeps the output quiet.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { attachDebugLog, configureDebugSession, type LogEntry, recentLogs, scrubAddresses, ulog } from './ulog.ts';

beforeEach(() => {
  vi.useFakeTimers();
  vi.spyOn(console, 'log').mockImplementation(() => {});
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

test.each([
  [
    'open https://ann:pw@quibnet.test/auth/magic-link/verify?token=abc#x now',
    'open https://quibnet.test/auth/magic-link/verify now',
  ],
  ['["https://a.test/?q=1","wss://b.test/s?t=2"]', '["https://a.test/","wss://b.test/s"]'],
  ['file:///home/a%20b/c.pdf and a@b.test', 'file:///home/a%20b/c.pdf and a@b.test'],
  ['Is 1 > 0? yes: x://', 'Is 1 > 0? yes: x://'],
])('logged addresses end after their path: %s', (text, logged) => {
  expect(scrubAddresses(text)).toBe(logged);
});

test('a remote debug session sends only entries that match its level and filter, in batches', () => {
  const batches: string[][] = [];
  attachDebugLog(
    { debugLogIngest: (entries: LogEntry[]) => batches.push(entries.map(({ message }) => message)) },
    'device',
  );
  // The filter is tested against the whole line, "[dock] first", and not the message alone.
  // "trace" has no rank and counts as info, 2, which is below warn, 3.
  configureDebugSession({ active: true, grep: '^\\[dock\\]', level: 'warn', sessionId: 's' });
  ulog('dock', 'too low');
  ulog('dock', 'unknown level counts as info', {}, 'trace');
  ulog('other', 'filtered', {}, 'error');
  ulog('dock', 'first', { event: 'x' }, 'warn');
  ulog('dock', 'second', {}, 'error');
  expect(batches).toEqual([]);
  // The first entry started the timer, and the second joined its batch.
  vi.advanceTimersByTime(250);
  expect(batches).toEqual([['first', 'second']]);

  configureDebugSession({ active: true, grep: '(', level: 'any', sessionId: 's' }); // invalid filters let everything through
  // The unknown level "any" has rank 0 and admits debug. The 50th entry fills the batch, which is
  // sent without waiting for the timer.
  for (let n = 0; n < 50; n++) ulog('x', `line ${n}`, {}, 'debug');
  expect(batches[1]).toHaveLength(50);
  configureDebugSession({ active: false, grep: '', level: '', sessionId: '' });
  ulog('dock', 'later', {}, 'error');
  vi.advanceTimersByTime(1000);
  expect(batches).toHaveLength(2);
  // An ended session stops the sending, but the ring still gets every entry.
  expect(recentLogs(2)).toMatchObject([{ message: 'line 49' }, { message: 'later', tag: 'dock', level: 'error' }]);
});
