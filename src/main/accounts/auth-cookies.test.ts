import { expect, test } from 'vitest';
import { settingsFor } from '../../shared/settings.ts';
import { fakePlatform } from '../../platform/testing/fake-platform.ts';
import { armQuibSsoCompanion, isAuthCookie, quibAuthUrl } from './auth-cookies.ts';

const settings = settingsFor('https://quibnet.test');

test.each([
  ['https://quibnet.test:443/oauth?x=1#y', 'https://quibnet.test/oauth?x=1#y'],
  ['https://quibnet.test/auth/magic-link/verify', 'https://quibnet.test/auth/magic-link/verify'],
  ['https://quibnet.test:8443/oauth', null],
  ['http://quibnet.test/oauth', null],
  ['https://quibnet.test/oauth/', null],
  ['https://quibnet.test.evil.example/oauth', null],
  ['', null],
])('%s as a sign-in address: %s', (url, expected) => {
  expect(quibAuthUrl(url, settings)).toBe(expected);
});

test("only the service's own cookie signs the user in", () => {
  const domains = [
    'quibnet.test',
    '.QuibNet.test',
    'www.quibnet.test',
    'evilquibnet.test',
    'quibnet.test.evil.example',
  ];
  expect(domains.filter((domain) => isAuthCookie({ name: 'auth_token', domain }, settings))).toEqual([
    'quibnet.test',
    '.QuibNet.test',
  ]);
});

test('the SSO cookie follows the sign-in cookie', async () => {
  const session = fakePlatform().sessions.default;
  const url = settings.serviceOrigin;
  const companion = async () => (await session.cookies.get({ url, name: settings.ssoCookie }))[0];
  await session.cookies.set({ url, name: settings.authCookie, value: 'one', expirationDate: 99 });
  armQuibSsoCompanion(session, settings);
  await expect
    .poll(companion)
    .toMatchObject({ value: 'one', expirationDate: 99, httpOnly: true, sameSite: 'no_restriction' });
  await session.cookies.set({ url, name: settings.authCookie, value: 'two' });
  await expect.poll(async () => (await companion())?.value).toBe('two');
  await session.cookies.remove(url, settings.authCookie);
  await expect.poll(companion).toBeUndefined();
});
