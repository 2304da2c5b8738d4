/*
 * Tests the command rate limiter, the ownership check for guest ids and the confirmation of
 * destructive actions, with a hand-set clock, a fake platform and canned dialog answers.
 */
import { expect, test } from 'vitest';
import { fakePlatform } from '../../platform/testing/fake-platform.ts';
import { VANTLE_COMMANDS } from '../../shared/bridge/vantle-commands.ts';
import { CommandRateLimiter } from '../base/rate-limiter.ts';
import { confirmDestructive, resolveOwnedGuest } from './gate.ts';

test('rejected calls do not delay the next allowed one', () => {
  let now = 0;
  const limits = new CommandRateLimiter(() => now);
  const refused = { ok: false, reason: 'rate-limited', limit: 2, windowMs: 60_000 };
  // Only allowed calls count. At 60 s the call from 0 s has just expired; at 61 s those from 30 s
  // and 60 s fill the limit of 2; at 90 s the one from 30 s is out.
  const calls = [0, 30, 54, 59, 60, 61, 90].map((second) => {
    now = second * 1000;
    return limits.refuse('clipboard-write', 2);
  });
  expect(calls).toEqual([null, null, refused, refused, null, refused, null]);
});

test('a window can reach only its own live guests', () => {
  const platform = fakePlatform();
  const options = {
    session: platform.sessions.default,
    identity: {},
    bounds: { width: 1, height: 1 },
    background: () => '',
    maxLive: '',
  };
  const [own, other] = [platform.windows.openShell(options), platform.windows.openShell(options)];
  const mine = platform.guest(own);
  const foreign = platform.guest(other);
  const outcome = (id: unknown) => {
    const found = resolveOwnedGuest(id, own, platform.contents);
    return found.ok ? found.guest.id : found.reason;
  };
  // The window's own contents are no guest, so they are refused too. `[mine.id]` fails because
  // only strings are converted: `Number([5])` would be 5.
  expect(
    [mine.id, String(mine.id), foreign.id, own.contents.id, 999, 0, 1.5, 'abc', null, [mine.id]].map(outcome),
  ).toEqual([mine.id, mine.id, 'not-owned', 'not-owned', 'no-guest', 'bad-id', 'bad-id', 'bad-id', 'bad-id', 'bad-id']);
});

test('only the confirm button allows a destructive action', async () => {
  // Button 1 confirms, 0 cancels. A dialog that fails must count as a cancel, not reject.
  const answers = [
    async () => 1,
    async () => 0,
    async () => {
      throw new Error('no display');
    },
  ];
  expect(
    await Promise.all(answers.map((show) => confirmDestructive(VANTLE_COMMANDS['accounts-delete-data'].confirm, show))),
  ).toEqual([true, false, false]);
});
