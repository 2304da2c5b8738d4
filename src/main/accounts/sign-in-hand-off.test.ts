import { expect, test } from 'vitest';
import { settingsFor } from '../../shared/settings.ts';
import { initHandoff } from './sign-in-hand-off.ts';

const signIn = 'https://login.test/oauth2/authorize?client_id=1';

test.each([
  [
    'back on the site after signing in elsewhere',
    [signIn, 'https://login.test/password', 'https://auth.shop.test/done'],
    true,
  ],
  ['still at a sign-in page, also one of the site', [signIn, 'https://www.shop.test/login/oauth/confirm'], false],
  ['a share window that asks nobody to sign in', ['https://social.test/share', 'https://www.shop.test/shared'], false],
  ['signed in, and then on another site', [signIn, 'https://other.test/'], false],
])('%s: %s', (_name, way, expected) => {
  const flow = initHandoff('https://www.shop.test/cart', settingsFor('https://quibnet.test'));
  expect(way.map((url) => flow.isBack(url)).at(-1)).toBe(expected);
});
