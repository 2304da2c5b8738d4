/*
 * Opens a real shell on a fake platform with a single capability, and asks a guest of its window
 * whether it may navigate and open a popup. The capability's hooks work, throw or fail at startup,
 * which shows when a failure blocks the page.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { type FakeWindow, fakePlatform } from '../../platform/testing/fake-platform.ts';
import { settingsFor } from '../../shared/settings.ts';
import type { Capability } from './capability.ts';
import { createShell, startCapabilities } from './index.ts';

const fails = () => {
  throw new Error('broken');
};
/**
 * Not a background tab: that is denied as a window even when no capability refuses it.
 */
const popup = { url: 'https://b.test/', disposition: 'popup', width: 0, height: 0 } as const;

// The two guards have no `refuses…` hook, so only the record of failed starts can block them. In
// the last row, the throwing `guestAttached` must not keep the guest from getting its policy.
test.each<[string, Capability, boolean, 'popup' | 'deny']>([
  ['allows it', { name: 'x', refusesNavigation: () => false, refusesWindow: () => false }, true, 'popup'],
  ['throws', { name: 'x', refusesNavigation: fails, refusesWindow: fails }, false, 'deny'],
  ['is a guard that did not start', { name: 'x', isGuard: true, start: fails }, false, 'deny'],
  ['is a guard that could not open the account', { name: 'x', isGuard: true, identityOpened: fails }, false, 'deny'],
  ['did not start, but is not a guard', { name: 'x', start: fails, guestAttached: fails }, true, 'popup'],
])('navigation when a capability %s', async (_, capability, goes, opens) => {
  const userData = mkdtempSync(join(tmpdir(), 'guests-'));
  const platform = fakePlatform();
  const shell = createShell({
    platform,
    settings: settingsFor('https://quibnet.test'),
    userData,
    version: '1',
    capabilities: [capability],
  });
  await startCapabilities(shell, { open() {}, quit() {}, restart() {} });
  const window = shell.openUnifiedShell({ forceNew: true }) as FakeWindow;
  const guest = platform.guest(window);
  expect([guest.mayGo('https://b.test/'), guest.mayOpen(popup)]).toEqual([goes, opens]);
  window.close();
  // Lets work queued by the close run before its folder is removed.
  await new Promise(setImmediate);
  rmSync(userData, { recursive: true });
});
