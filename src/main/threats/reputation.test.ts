/*
 * Checks how a signed list is accepted, kept and replaced, and which lists and hosts are refused.
 * The lists are signed here with a fresh key pair, and a provider gets its storage, clock and
 * network from one state object that a test changes between calls. What the provider installs is
 * collected through `onChange`, so a test can tell the rules in force from the status that is
 * reported. The later tests call the parser and the host check directly.
 */
import { generateKeyPairSync, sign } from 'node:crypto';
import { expect, test } from 'vitest';
import type { ThreatRule } from '../../shared/threats.ts';
import { type HttpReply, TooLarge } from '../base/http.ts';
import { ThreatReputationProvider } from './reputation.ts';
import { canonicalHost, parseSignedList } from './signed-list.ts';

const { publicKey, privateKey } = generateKeyPairSync('ed25519');
const key = publicKey.export({ type: 'spki', format: 'pem' }) as string;
const NOW = 1_800_000_000_000;
const DAY = 24 * 60 * 60 * 1000;
/**
 * The path follows from the id, so rules with different ids cover different pages unless `more`
 * says otherwise.
 */
const rule = (id: string, more: object = {}) => ({
  id,
  category: 'phishing',
  host: 'bad.test',
  path: `/${id}`,
  ...more,
});

/**
 * Signs the exact bytes that are sent as payload, so a changed field still has a valid signature.
 * To get an invalid one, pass another key as `by`.
 */
const signed = (change: object = {}, by = privateKey) => {
  const content = { version: 1, sequence: 5, generatedAt: NOW, expiresAt: NOW + DAY, rules: [rule('a')], ...change };
  const payload = Buffer.from(JSON.stringify(content));
  const [text, signature] = [payload, sign(null, payload, by)].map((bytes) => bytes.toString('base64'));
  return Buffer.from(JSON.stringify({ version: 1, payload: text, signature }));
};

/** A provider of the list. `kept`: the file from the last run. `answer`: what the publisher sends. */
function provider({ kept = null as Buffer | null, endpoint = 'https://list.test/', publicKey: trusted = key } = {}) {
  // Read anew on each call, so a test can replace the answer or move the clock after the provider
  // was made.
  const state = { now: NOW, kept, answer: (): Promise<Buffer> => Promise.reject(new Error('offline')), status: 200 };
  const installed: (readonly ThreatRule[])[] = [];
  const list = new ThreatReputationProvider({
    endpoint,
    publicKey: trusted,
    storage: {
      read: () => state.kept,
      write: async (bytes) => {
        state.kept = Buffer.from(bytes);
      },
    },
    now: () => state.now,
    onChange: (rules) => installed.push(rules),
    fetch: async () => ({ ok: state.status === 200, body: await state.answer() }) as HttpReply,
  });
  // The ids of the rules installed last, or undefined if `onChange` was never called.
  return { list, state, ids: () => installed.at(-1)?.map(({ id }) => id) };
}

test('the last valid list stays in use, even after it expires', async () => {
  const { list, state, ids } = provider({ kept: signed() });
  expect(list.start()).toMatchObject({ state: 'current', source: 'cache', sequence: 5, ruleCount: 1 });
  const stranger = generateKeyPairSync('ed25519').privateKey;
  // Each answer fails for its own reason. Sequence 4 is below the 5 in use; the lists with 6 are
  // new enough, but one is signed by a stranger and the other expires at this very moment.
  for (const [answer, lastError] of [
    [signed({ sequence: 4 }), 'rollback'],
    [signed({ sequence: 6 }, stranger), 'invalid-signature'],
    [signed({ sequence: 6, generatedAt: NOW - 2 * DAY, expiresAt: NOW }), 'invalid-payload'],
    [Buffer.from('<html>'), 'invalid-envelope'],
    [new TooLarge(), 'too-large'],
    [new Error('offline'), 'network'],
  ] as const) {
    state.answer = async () => {
      if (answer instanceof Error) throw answer;
      return answer;
    };
    expect(await list.refresh()).toMatchObject({ state: 'current', sequence: 5, lastError });
  }
  // The kept list expired after one day. The state follows the clock without a refresh, while the
  // rules stay installed.
  state.now += 2 * DAY;
  expect(list.status().state).toBe('stale');
  expect(ids()).toEqual(['a']);

  state.answer = async () => signed({ sequence: 7, rules: [rule('b')], expiresAt: NOW + 3 * DAY });
  // Both calls get the same object, because refreshes that overlap share one result.
  const [one, other] = await Promise.all([list.refresh(), list.refresh()]);
  expect(one).toBe(other);
  expect(one).toMatchObject({ state: 'current', source: 'network', sequence: 7, lastError: null });
  // Ed25519 signatures are deterministic, so signing the same content again gives the same bytes
  // as those that were saved.
  expect([ids(), state.kept]).toEqual([['b'], await state.answer()]);
});

test('a list that cannot be saved is not used, to prevent a rollback at a later start', async () => {
  const { list, state, ids } = provider({ kept: signed() });
  list.start();
  // From here on, assigning `kept` throws, so `write` rejects. The provider must have started
  // before, because the property can't be read any more either.
  Object.defineProperty(state, 'kept', {
    set() {
      throw new Error('full');
    },
  });
  // Had this list been installed, the ids would be empty instead of "a".
  state.answer = async () => signed({ sequence: 6, rules: [] });
  expect(await list.refresh()).toMatchObject({ sequence: 5, lastError: 'cache-write' });
  expect(ids()).toEqual(['a']);
});

// A missing key counts as not configured, but a key that can't be read counts as a failed
// signature. Having no kept list is an error state without a `lastError`.
test.each([
  [{ endpoint: 'http://list.test/' }, 'unconfigured', 'unconfigured'],
  [{ publicKey: '' }, 'unconfigured', 'unconfigured'],
  [{ publicKey: 'no key', kept: signed() }, 'error', 'invalid-signature'],
  [{ kept: null }, 'error', null],
])('without a usable list: %o', (given, state, lastError) => {
  expect(provider(given).list.start()).toMatchObject({ state, lastError, source: 'built-in', ruleCount: 0 });
});

// These lists are signed correctly, so it is their content that fails. In the second row the host
// is normalized to "bad.test", which with the path "/a" is the page of the first rule.
test.each([
  ['a duplicate rule', { rules: [rule('a'), rule('a', { path: '/other' })] }],
  ['a duplicate page', { rules: [rule('a'), rule('b', { path: '/a', host: 'BAD.test.' })] }],
  ['an unknown category', { rules: [rule('a', { category: 'boring' })] }],
  ['a path with a query', { rules: [rule('a', { path: '/a?b' })] }],
  ['a lifetime of more than 90 days', { expiresAt: NOW + 90 * DAY + 1 }],
  ['a creation time in the future', { generatedAt: NOW + 6 * 60 * 1000 }],
  ['a negative number', { sequence: -1 }],
  ['too many rules', { rules: Array.from({ length: 100_001 }, () => 0) }],
])('%s invalidates the whole list', (_, change) => {
  expect(() => parseSignedList(signed(change), key, NOW)).toThrow('invalid-payload');
});

test('hosts in a list are normalized as in URLs, and invalid ones are rejected', () => {
  expect(['Bad.Test.', '10.0.0.1', 'xn--bcher-kva.test'].map(canonicalHost)).toEqual([
    'bad.test',
    '10.0.0.1',
    'xn--bcher-kva.test',
  ]);
  const refused = [
    '',
    'bad.test:80',
    'a@bad.test',
    'bad.test/x',
    'a_b.test',
    '-a.test',
    'a..test',
    'bücher.test',
    '1.1',
  ];
  // Filtering for accepted hosts makes a failure name the culprits. A label may have 63 characters
  // at most, so 64 is one too many.
  expect([...refused, `${'a'.repeat(64)}.test`, '[::1]', 7].filter((host) => canonicalHost(host) !== null)).toEqual([]);
});
