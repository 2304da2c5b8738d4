import { expect, test } from 'vitest';
import { isProven, isUnsafe, setUnverifiedHosts } from './unsafe-sites.ts';

test('a certificate that was allowed for one port proves nothing on the others', () => {
  setUnverifiedHosts(['nas.test:8443']);
  const states = ['https://nas.test:8443/', 'https://nas.test/', 'https://other.test/', 'http://other.test/'].map(
    (url) => [isProven(url), isUnsafe(url)],
  );
  expect(states).toEqual([
    [false, true],
    [false, false],
    [true, false],
    [false, true],
  ]);
});
