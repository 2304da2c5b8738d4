import { expect, test } from 'vitest';
import { fromEngineAddress, reachedFrom, toEngineAddress } from './own-address.ts';

test.each(['quib-ext://name/page.html?a#b', 'file:///home/ada/a%20b.html#c', 'https://alpha.test/@ada?x=a@b'])(
  '%s survives the round trip through the engine',
  (address) => {
    expect(fromEngineAddress(toEngineAddress(address))).toBe(address);
  },
);

test('usernames and passwords are removed from addresses', () => {
  expect(fromEngineAddress('https://www.bank.test:secret@evil.test/a?b#c')).toBe('https://evil.test/a?b#c');
});

test.each([
  ['https://evil.test/', 'https://ada:secret@alpha.test/', 'https://ada:secret@alpha.test/'],
  ['https://evil.test/', 'https://local.quib-file.invalid/etc/passwd', null],
  ['https://evil.test/', 'https://x@LOCAL.quib-file.invalid./etc/passwd', null],
  ['https://evil.test/', 'file:///etc/passwd', null],
  ['file:///home/ada/a.html', 'https://local.quib-file.invalid/home/ada/b/c.html#d', 'file:///home/ada/b/c.html#d'],
  ['file:///home/ada/a.html', 'https://local.quib-file.invalid/home/ada/%2e%2e/secret', null],
  ['quib-ext://kit/popup/a.html', 'https://kit.quib-ext.invalid/b.html', 'quib-ext://kit/b.html'],
  ['quib-ext://kit/a.html', 'https://other.quib-ext.invalid/b.html', null],
])('a window opened by %s for %s gets %s', (page, address, reached) => {
  expect(reachedFrom(page, address)).toBe(reached);
});
