import { expect, test } from 'vitest';
import { ownDomainOf } from './own-domain.ts';

test.each([
  ['www.bbc.co.uk', 'bbc.co.uk'],
  ['deep.me.github.io', 'me.github.io'],
  ['localhost:3000', 'localhost'],
  ['co.uk', null],
  ['192.168.1.20:8080', null],
  ['[::1]:3000', null],
])('the registrable domain of %s is %s', (host, domain) => {
  expect(ownDomainOf(host)).toBe(domain);
});
