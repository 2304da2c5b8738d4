/*
 * Runs the updater on a simulated clock against a small world that records what it is told and
 * asked to do. The callbacks read that world whenever they are called, so a test can change
 * windows, failures or answers midway. Restarting is merely recorded; calling stop plays the part
 * of quitting, which is when a downloaded version gets installed.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { UpdateStatus } from '../../shared/records.ts';
import { ArchiveFailure } from '../base/archives.ts';
import type { Release } from './releases.ts';
import { Updater } from './updater.ts';

const MINUTE = 60_000;
// The simulated clock also drives Date.now, so idle times and pauses agree with the timers.
beforeEach(() => vi.useFakeTimers());
afterEach(() => vi.useRealTimers());

/**
 * The updater is already started on return, so its first check comes after 5 seconds. An answer of
 * 0 means Later and 1 means Install Now.
 */
function browser({ installed = true, failedVersion = null as string | null } = {}) {
  const world = {
    version: '1.1' as string | null,
    windows: true,
    busy: false,
    stays: false,
    answer: 0,
    failure: null as Error | null,
    checks: 0,
    told: [] as UpdateStatus[],
    boxes: [] as string[],
    calls: [] as unknown[],
  };
  const client = {
    address: 'https://feed.test/',
    async newest() {
      world.checks++;
      return world.version ? ({ version: world.version } as Release) : null;
    },
    async fetch(_: Release, progress: (received: number, total: number) => void) {
      // Reports half of the download before succeeding or failing, so one downloading status
      // appears either way.
      progress(1, 2);
      if (world.failure) throw world.failure;
    },
  };
  const updater = new Updater({
    version: '1.0',
    client: installed ? client : null,
    installed,
    failedVersion,
    tell: (status) => world.told.push(status),
    hasWindows: () => world.windows,
    isBusy: async () => world.busy,
    mayRestart: async () => !world.stays,
    notify: () => {},
    messageBox: async ({ message }) => {
      world.boxes.push(message);
      return world.answer;
    },
    // A restart is recorded as an object and an installation as a list, so one array shows their
    // order.
    restart: (options) => world.calls.push(options),
    install: (version, trigger) => world.calls.push([version, trigger]),
  });
  return { world, updater, stop: updater.start() };
}
/**
 * The async variant also lets promises settle between timers, which the chain from check to
 * download needs.
 */
const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms);

test('an update downloads automatically, but is installed only when the user agrees', async () => {
  const { world, updater, stop } = browser();
  await pass(5000);
  expect(world.told.map(({ status }) => status)).toEqual(['checking', 'available', 'downloading', 'downloaded']);
  await pass(60 * MINUTE);
  // A version that waits to be installed stops further checks, though six intervals have passed.
  expect(world.checks).toBe(1);
  world.stays = true;
  await updater.installNow();
  await pass(1000);
  expect([world.calls, updater.status.status]).toEqual([[], 'downloaded']);
  world.stays = false;
  // The first call marks the updater as leaving before it waits for the user, so the second
  // returns and there is one restart.
  await Promise.all([updater.installNow(), updater.installNow()]);
  await pass(1000);
  stop();
  expect(world.calls).toEqual([{ windows: true }, ['1.1', 'user-restart']]);
});

// Each row has a title, changes to the world, the time away, and the restarts expected before
// quitting.
test.each([
  ['no window is open', { windows: false }, 0, [{ windows: false }]],
  ['the user is away for half an hour', {}, 30 * MINUTE, [{ windows: true }]],
  ['the user is away for less', {}, 29 * MINUTE, []],
  ['a page plays, loads or holds typed text', { busy: true }, 60 * MINUTE, []],
])('when %s', async (_, state, away, restarts) => {
  const { world, updater, stop } = browser();
  Object.assign(world, state);
  updater.focusChanged(true);
  // Being away counts from the moment of leaving. If these 40 minutes counted too, the 29-minute
  // row would restart.
  await pass(40 * MINUTE); // working in the same window all the time
  updater.focusChanged(false);
  await pass(away + 5000);
  expect(world.calls).toEqual(restarts);
  stop();
  expect(world.calls.at(-1)).toEqual(['1.1', 'idle-auto']); // now at the latest
});

test('a lost connection is retried soon, and a permanent failure only after hours', async () => {
  const { world, updater, stop } = browser();
  world.failure = new Error('offline');
  await pass(5000);
  expect(updater.status).toEqual({ status: 'error', message: 'offline' });
  world.failure = new ArchiveFailure('no room');
  // The interval at 10 minutes tries again and meets the permanent failure, which pauses checks
  // until 6 hours and 10 minutes.
  await pass(10 * MINUTE);
  expect(updater.status).toEqual({ status: 'error', message: 'no room', version: '1.1' });
  updater.focusChanged(true);
  // That makes about 5 hours and 10 minutes, still within the pause, and gaining focus doesn't end
  // it. The next 61 minutes go past it.
  await pass(5 * 60 * MINUTE);
  expect(world.checks).toBe(2);
  await pass(61 * MINUTE);
  expect(world.checks).toBeGreaterThan(2);
  stop();
  expect(world.calls).toEqual([]);
});

test('a version that failed to start is installed again only on request', async () => {
  const { world, updater, stop } = browser({ failedVersion: '1.1' });
  await pass(5000);
  // The automatic check finds 1.1 but reports nothing new, and doesn't download it.
  expect(updater.status.status).toBe('up-to-date');
  world.answer = 1;
  await updater.manualCheck();
  await pass(1000);
  stop();
  // The first call is the restart, so the installation is at index 1.
  expect([world.boxes, world.calls[1]]).toEqual([['An update is available'], ['1.1', 'user-restart']]);
});

test('every result of a manual check has its own dialog', async () => {
  const workTree = browser({ installed: false });
  await workTree.updater.manualCheck();
  expect(workTree.world.boxes).toEqual(['Updates unavailable']);
  const { world, updater } = browser();
  world.version = null;
  await updater.manualCheck();
  // The same updater is used again, so the second check has to ask the client anew instead of
  // keeping the earlier result.
  Object.assign(world, { version: '1.1', answer: 1, failure: new Error('offline') });
  await updater.manualCheck();
  expect(world.boxes).toEqual(["You're up to date", 'An update is available', 'Download failed']);
});
