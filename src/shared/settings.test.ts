import { expect, test } from 'vitest';
import { readSettings } from './settings.ts';

const elsewhere = 'https://elsewhere.test/list';

test.each([
  ['the local service', {}, true],
  ['another service', { QUIB_SERVICE_ORIGIN: 'https://service.test' }, false],
  ['an address alone', { QUIB_UPDATE_FEED: elsewhere, QUIB_THREAT_REPUTATION_URL: elsewhere }, false],
])('the key that everybody knows counts for the local service alone: %s', (_, env, isTrusted) => {
  const { updatePublicKey, threatListPublicKey } = readSettings(env);
  expect([!!updatePublicKey, !!threatListPublicKey]).toEqual([isTrusted, isTrusted]);
});
