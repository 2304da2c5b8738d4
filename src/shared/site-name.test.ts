/*
 * Checks that `shortSiteName` cuts long addresses only at the front and returns an address without
 * a host unchanged.
 */
import { expect, test } from 'vitest';
import { shortSiteName } from './site-name.ts';

test.each([
  ['https://www.example.com/path?a=b', 'www.example.com'],
  ['https://login.bank.example.secure-session.customers.evil-site.co.uk/', '…ustomers.evil-site.co.uk'],
  ['https://a.b.c.my-own-pages.github.io:8443/x', '…my-own-pages.github.io:8443'],
  ['https://averyveryverylongnamethatsomebodyregistered.com/', 'averyveryverylongnamethatsomebodyregistered.com'],
  ['http://localhost:3000/', 'localhost:3000'],
  ['http://192.168.100.200/', '192.168.100.200'],
  ['blob:https://evil.test/0b5', 'evil.test'],
  ['about:blank', 'about:blank'],
])('%s is shown as %s', (address, name) => {
  // "…ustomers.evil-site.co.uk" is exactly 25 characters with its ellipsis; a longer registered
  // domain exceeds the limit uncut.
  expect(shortSiteName(address, 25)).toBe(name);
});
