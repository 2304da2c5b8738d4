/*
 * Runs the real blocking code against a local HTTPS server whose lists can be filled in during the
 * test. One long test follows a single life cycle: no lists, then usable rules, then switching
 * off, then a second instance that starts from the files the first one left. The steps share the
 * user data folder and the fake sessions, so their order matters.
 */
import { existsSync, mkdtempSync, rmSync } from 'node:fs';
import { createServer } from 'node:https';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import type { Session } from '../../platform/index.ts';
import { setLocalHosts } from '../base/http.ts';
import { authority, certificate, key } from '../base/testing/certificate.ts';
import type { Shell } from '../shell/index.ts';
import { Blocking } from './blocking.ts';

const SOON = 25_000;
const userData = mkdtempSync(join(tmpdir(), 'adblock-'));
const lists: Record<string, string> = {};
const server = createServer({ key, cert: certificate }, ({ url = '' }, response) => {
  // A path without a list answers 502, so every download fails until the test fills in the lists.
  if (lists[url]) response.end(lists[url]);
  else response.writeHead(502).end();
});

beforeAll(async () => {
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  const { port } = server.address() as AddressInfo;
  setLocalHosts([{ name: 'site.test', address: '127.0.0.1', port, ca: authority, spki: '' }]);
});
afterAll(() => {
  server.close();
  server.closeAllConnections();
  rmSync(userData, { recursive: true });
});

const begin = (env = {}) =>
  new Blocking({
    userData,
    env,
    settings: { adblockLists: ['https://site.test/near', 'https://site.test/large'] },
  } as unknown as Shell);

/** A session that counts its active filters. */
function session() {
  // The counter and the returned object are the same, so the test sees later changes to "on".
  const filtered = { on: 0 };
  const filterRequests = () => {
    filtered.on++;
    return () => void filtered.on--;
  };
  return Object.assign(filtered, { session: { filterRequests } as unknown as Session });
}

test('blocking starts with the local list, survives failed downloads, and is cached for the next start', async () => {
  const problem = vi.spyOn(console, 'error').mockImplementation(() => {});
  const blocking = begin();
  const [one, two] = [session(), session()];
  blocking.attach(one.session, () => []);
  expect(await blocking.start(true)).toBe(false);
  await vi.waitFor(() => expect(problem).toHaveBeenCalled(), SOON); // no list at all
  lists['/near'] = '||ads.test^$document\n@@||ads.test/fair^';
  lists['/large'] = '<html>Please sign in to this network';
  blocking.attach(two.session, () => []);
  await blocking.start(true);
  // One each, not two: when new rules replace old ones, the old filter of a session has to be
  // stopped.
  await vi.waitFor(() => expect([one.on, two.on]).toEqual([1, 1]), SOON);

  const from = 'https://news.test/';
  const judged = ['https://ads.test/x', 'https://ads.test/fair', 'https://news.test/ads', 'data:text/plain,ads.test'];
  // In order: blocked by the first rule, spared by the exception, matched by no rule, and not a
  // web address.
  expect(judged.map((url) => blocking.wouldBlock(url, from))).toEqual([true, false, false, false]);
  expect(blocking.blocked).toBe(1);
  blocking.detach(two.session);
  blocking.switch(false);
  // Detaching stopped the second session's filter, and the switch stopped the first one's.
  expect([one.on, two.on, blocking.active, blocking.wouldBlock(judged[0]!, from)]).toEqual([0, 0, false, false]);

  await vi.waitFor(() => expect(existsSync(join(userData, 'adblock/lists.json'))).toBe(true), SOON);
  // With refreshing off, this instance can get its rules only from the cached file.
  const next = begin({ QUIB_ADBLOCK_REFRESH: '0' });
  next.attach(one.session, () => []);
  expect([await next.start(true), one.on, next.wouldBlock(judged[0]!, from)]).toEqual([true, 1, true]);
  next.attach(two.session, () => []);
  // Rules are already loaded, so attaching installs the filter at once, without another start.
  expect(two.on).toBe(1);
});
