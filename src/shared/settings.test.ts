/*
 * Checks what `readSettings` derives from an environment: when the built-in public key applies,
 * and which addresses count as the user's own apps.
 */
import { expect, test } from 'vitest';
import { isTrustedOrigin, readSettings, trustedSource } from './settings.ts';

const elsewhere = 'https://elsewhere.test/list';

test.each([
  ['the local service', {}, true],
  ['another service', { QUIB_SERVICE_ORIGIN: 'https://service.test' }, false],
  ['a changed address alone', { QUIB_UPDATE_FEED: elsewhere, QUIB_THREAT_REPUTATION_URL: elsewhere }, false],
])('the public test key is trusted only for the local service: %s', (_, env, isTrusted) => {
  // Another service leaves both addresses empty, and changed addresses no longer equal the
  // service's own; either way the keys stay empty.
  const { updatePublicKey, threatListPublicKey } = readSettings(env);
  expect([!!updatePublicKey, !!threatListPublicKey]).toEqual([isTrusted, isTrusted]);
});

test.each([
  ['https://quibnet.test/', true],
  ['https://notes.quibnet.test/a?b#c', true],
  ['https://mine.test/', true],
  ['https://user@mine.test/', true],
  ['http://localhost:3000/', true],
  ['http://localhost:3001/', false],
  ['http://mine.test/', false],
  ['http://plain.test/', false],
  ['https://mine.test.evil.test/', false],
  ['https://evilquibnet.test/', false],
  ['https://x.test/?https://mine.test/', false],
])('trusted as an app of the user: %s', (address, isOwn) => {
  const settings = readSettings({
    QUIB_TRUSTED_ORIGINS: 'https://mine.test,http://localhost:3000,http://plain.test',
  });
  expect(isTrustedOrigin(address, settings)).toBe(isOwn);
  // Extensions must stay away from all of them. Excluding a few more addresses does no harm.
  if (isOwn) expect(address).toMatch(new RegExp(trustedSource(settings)));
});
