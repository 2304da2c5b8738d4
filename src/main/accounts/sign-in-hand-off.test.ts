/*
 * Checks when a tab takes over from its sign-in popup. The first table feeds addresses in order to
 * one tracker, which remembers an earlier sign-in, and compares only the last answer. The second
 * table sends the same kind of journey through fake windows and varies whether the user is busy in
 * the popup or the tab.
 */
import { expect, test, vi } from 'vitest';
import { FakeSession } from '../../platform/testing/fake-session.ts';
import { FakeContents } from '../../platform/testing/fake-windows.ts';
import { settingsFor } from '../../shared/settings.ts';
import { handOffSignIn, initHandoff } from './sign-in-hand-off.ts';

const signIn = 'https://login.test/oauth2/authorize?client_id=1';

test.each([
  [
    'back on the site after signing in elsewhere',
    [signIn, 'https://login.test/password', 'https://auth.shop.test/done'],
    true,
  ],
  ['still on a sign-in page, even one of the site', [signIn, 'https://www.shop.test/login/oauth/confirm'], false],
  ['a share window without a sign-in', ['https://social.test/share', 'https://www.shop.test/shared'], false],
  ['signed in, and then on another site', [signIn, 'https://other.test/'], false],
])('%s: %s', (_name, way, expected) => {
  const flow = initHandoff('https://www.shop.test/cart', settingsFor('https://quibnet.test'));
  expect(way.map((url) => flow.isBack(url)).at(-1)).toBe(expected);
});

test.each([
  { now: 'neither is in use', touched: false, holdsWork: false, goesOn: true },
  { now: 'the popup is in use', touched: true, holdsWork: false, goesOn: false },
  { now: 'the tab has unsaved text', touched: false, holdsWork: true, goesOn: false },
])('when $now after signing in, the tab continues: $goesOn', async ({ touched, holdsWork, goesOn }) => {
  vi.useFakeTimers();
  const session = new FakeSession('');
  const tab = new FakeContents(1, 'guest', session, null, 'https://shop.test/cart');
  const popup = new FakeContents(2, 'popup', session, null, 'https://shop.test/done');
  vi.spyOn(tab, 'run').mockResolvedValue(holdsWork as never);
  popup.touched = touched;
  handOffSignIn(popup, { opener: tab, tab, settings: settingsFor('https://quibnet.test') });
  // The sign-in page on another host must come first; without it, the return to the opener's site
  // would not start the timer.
  for (const url of [signIn, popup.url]) popup.emit('committed', { url, mainFrame: true, sameDocument: false });
  // Runs well past the grace period of 3000 ms, and the async variant lets the awaited check of
  // the tab finish too.
  await vi.advanceTimersByTimeAsync(10_000);
  vi.useRealTimers();
  // Both values must agree: either the tab takes the address and the popup closes, or neither
  // happens.
  expect([tab.url === popup.url, popup.destroyed]).toEqual([goesOn, goesOn]);
});
