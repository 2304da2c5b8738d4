import { expect, test } from 'vitest';
import { defaultHealPaths, healWedgedUpdater } from './heal.ts';

test.each([
  ['darwin', { job: true }, 'launchctl-remove,kill-process,rm,rmdir-glob'],
  ['darwin', {}, ''],
  ['darwin', { job: true, isPackaged: false }, ''],
  ['win32', { reconcileFailed: true }, 'rmdir'],
  ['win32', {}, ''],
  ['linux', { job: true, reconcileFailed: true }, ''],
])('on %s with %o', async (platform, given, kinds) => {
  const { job = false, reconcileFailed = false, isPackaged = true } = given as Record<string, boolean>;
  const ran: string[] = [];
  const told: unknown[] = [];
  const result = await healWedgedUpdater({
    probe: { platform, isPackaged, fileExists: () => false, dirExists: () => true, launchdJobExists: async () => job },
    async io({ kind }) {
      ran.push(kind);
      throw new Error('not there');
    },
    paths: defaultHealPaths('/home', '/local'),
    reconcileFailed,
    log: () => {},
    onHealed: (healed) => told.push(healed),
  });
  expect(ran.join()).toBe(kinds);
  expect(told).toEqual(kinds ? [result] : []);
});
