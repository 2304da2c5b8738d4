import { expect, test } from 'vitest';
import { fromEngineAddress, toEngineAddress } from './own-address.ts';

test.each(['quib-ext://name/page.html?a#b', 'file:///home/ada/a%20b.html#c', 'https://alpha.test/@ada?x=a@b'])(
  '%s comes back from the engine as it went',
  (address) => {
    expect(fromEngineAddress(toEngineAddress(address))).toBe(address);
  },
);

test('nobody hears of a name and a password in an address', () => {
  expect(fromEngineAddress('https://www.bank.test:secret@evil.test/a?b#c')).toBe('https://evil.test/a?b#c');
});
