/*
 * Feeds `decideNav` and `isAuthPopup` fixed addresses and times and checks the decisions. The
 * first test keeps one policy state across its calls, since each decision there depends on the
 * spawns and pages before it, so their order matters. Time is passed in as a number, so grace
 * periods pass without waiting.
 */
import { expect, test } from 'vitest';
import type { DockApp } from '../../shared/records.ts';
import { settingsFor } from '../../shared/settings.ts';
import { isAuthPopup } from '../../shared/web-address.ts';
import { decideNav, newNavPolicyState } from './navigation-policy.ts';

const app = { scope: 'https://app.test/in', startUrl: 'https://app.test/in/' } as DockApp;
const home = 'https://app.test/in/page';
const away = 'https://away.test/';

test('an app stays within its scope, and an external link opens in one new tab', () => {
  const state = newNavPolicyState(home);
  const arrive = (url: string, now: number) => decideNav({ app, url, now, state, mainFrame: true }).kind;
  expect(arrive(away, 10_000)).toBe('spawn-and-restore');
  expect(arrive('https://away.test/redirected', 10_500)).toBe('ignore');
  expect(arrive(home, 11_000)).toBe('patch');
  // The return home has cleared the guard, but the same spawn from home happened 2000 ms ago,
  // under the 5000 ms of a loop, so the link stays in the tab. At 18,000 the last attempt is 6000
  // ms old, and a tab opens again.
  expect(arrive(away, 12_000)).toBe('patch');
  expect(arrive(home, 13_000)).toBe('patch');
  expect(arrive(away, 18_000)).toBe('spawn-and-restore');
});

test('a tab that became an app returns to the page where it became one', () => {
  const state = newNavPolicyState('https://first.test/');
  decideNav({ app: undefined, url: home, now: 0, state, mainFrame: true });
  expect(decideNav({ app, url: away, now: 0, state, mainFrame: true })).toMatchObject({ restore: home });
});

test('navigation in iframes is ignored; sign-ins and tabs without an app are followed', () => {
  // A fresh state for each call, so no earlier spawn can cause an "ignore".
  const decide = (url: string, more = {}) =>
    decideNav({ app, url, now: 0, state: newNavPolicyState(home), mainFrame: true, ...more }).kind;
  expect(decide(away, { mainFrame: false })).toBe('ignore');
  expect(decide('https://login.test/oauth2/v2/authorize')).toBe('patch');
  expect(decide(away, { app: undefined })).toBe('patch');
});

test.each([
  ['https://accounts.google.com/signin', true],
  ['https://github.com/login/oauth/authorize', true],
  ['https://github.com/login', false],
  ['https://x.test/o/oauth2/auth', true],
  ['https://x.test/SSO/saml', true],
  ['https://x.test/oauthority', false],
  ['https://x.test/?redirect_uri=y&client_id=z', true],
  ['https://x.test/?redirect_uri=y', false],
  ['nonsense', false],
])('%s is a sign-in page: %s', (url, expected) => {
  expect(isAuthPopup(url, settingsFor('https://quibnet.test'))).toBe(expected);
});
