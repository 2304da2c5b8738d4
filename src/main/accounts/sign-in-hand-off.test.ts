import { expect, test, vi } from 'vitest';
import { type Contents, Emitter } from '../../platform/index.ts';
import { settingsFor } from '../../shared/settings.ts';
import { handOffSignIn, initHandoff } from './sign-in-hand-off.ts';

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

test.each([
  { now: 'nobody is at work', touched: false, holdsWork: false, goesOn: true },
  { now: 'somebody uses the popup', touched: true, holdsWork: false, goesOn: false },
  { now: 'something stands in the tab', touched: false, holdsWork: true, goesOn: false },
])('when $now after signing in, the tab takes over: $goesOn', async ({ touched, holdsWork, goesOn }) => {
  vi.useFakeTimers();
  const page = (more: object) =>
    Object.assign(new Emitter(), { destroyed: false, load: vi.fn(async () => {}), close: vi.fn(), ...more });
  const tab = page({ run: async () => holdsWork });
  const popup = page({ touched, url: 'https://shop.test/done' });
  const opener = page({ url: 'https://shop.test/cart' });
  const settings = settingsFor('https://quibnet.test');
  handOffSignIn(popup as unknown as Contents, {
    opener: opener as unknown as Contents,
    tab: tab as unknown as Contents,
    settings,
  });
  for (const url of [signIn, popup.url]) (popup as Emitter).emit('committed', { url, mainFrame: true });
  await vi.advanceTimersByTimeAsync(10_000);
  vi.useRealTimers();
  expect([tab.load.mock.calls, popup.close.mock.calls.length]).toEqual(goesOn ? [[[popup.url]], 1] : [[], 0]);
});
