/*
 * Checks message parsing, fingerprint tags, the hub connection, device registration and socket
 * URLs. The connection tests call the handlers through a real `HostHubConnection` and collect its
 * outgoing frames in an array. The registration test swaps `start` for a fake whose promises it
 * resolves by hand, so it decides what is still in flight when a setting changes. Its steps share
 * one `DeviceHosts` and one preferences file in a temporary home folder, so their order matters.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { hostname, tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test, vi } from 'vitest';
import { settingsFor } from '../../shared/settings.ts';
import { HostHubConnection, type HubHandlers } from './connection.ts';
import { DeviceHosts } from './device-hosts.ts';
import { type HubOutboundFrame, parseInboundFrame } from './protocol.ts';
import { fpTag, parseFingerprint, verifyFpTag } from './proxy-crypto.ts';
import { wsUrlFor } from './proxy-host.ts';
import { loadProxyPrefs, proxyDeviceLabel } from './proxy-prefs.ts';

const home = mkdtempSync(join(tmpdir(), 'hosting-'));
// Imports run before this line, so the stub works only because the folder is looked up when
// preferences are read or saved, not when the modules load.
vi.stubEnv('QUIB_HOME', home);
afterAll(() => {
  vi.unstubAllEnvs();
  rmSync(home, { recursive: true });
});

test.each([
  ['{"t":"unsub","id":"1"}', true],
  ['{"t":"unsub"}', false],
  ['{"t":"req","id":1,"channel":"a"}', false],
  ['{"t":"req","id":"1"}', false],
  ['{"t":"evt","id":"1","channel":"a"}', false],
  ['null', false],
  ['{', false],
])('the message %s is accepted: %s', (text, isTaken) => {
  // Text and Buffer must get the same verdict. An `unsub` needs just a string id, while a `req`
  // also needs a channel. `evt` only travels outward, `null` parses but is no object, and the
  // broken `{` must give null instead of throwing.
  expect([parseInboundFrame(text) !== null, parseInboundFrame(Buffer.from(text)) !== null]).toEqual([isTaken, isTaken]);
});

test('a tag is valid only for one role, site, key, and fingerprint', () => {
  const [msk, other] = [new Uint8Array(32).fill(1), new Uint8Array(32).fill(2)];
  // The same fingerprint appears twice in different case. Parsing lowers the algorithm and raises
  // the hex digits, so both lines count as one.
  const sdp = 'v=0\r\na=fingerprint:SHA-256 ab:cd\r\nm=application\r\na=fingerprint:sha-256 AB:CD\r\n';
  const fingerprint = parseFingerprint(sdp)!;
  expect(fingerprint).toBe('sha-256 AB:CD');
  const end = { role: 'client', site: 'https://notes.test', fingerprint } as const;
  const tag = fpTag(msk, end);
  expect(tag).toMatch(/^[0-9a-f]{64}$/);
  // The first entry is valid and each later one changes a single input. An additional fingerprint
  // that differs or cannot be read spoils the match, and a missing tag yields false, not an
  // exception.
  const verified = [
    verifyFpTag(msk, { ...end, tag }),
    verifyFpTag(msk, { ...end, tag, role: 'host' }),
    verifyFpTag(msk, { ...end, tag, site: 'https://files.test' }),
    verifyFpTag(other, { ...end, tag }),
    verifyFpTag(msk, { ...end, tag: tag.toUpperCase() }),
    verifyFpTag(msk, { ...end, tag, fingerprint: parseFingerprint(`${sdp}a=fingerprint:sha-256 AB:CE\r\n`) }),
    verifyFpTag(msk, { ...end, tag, fingerprint: parseFingerprint(`${sdp}a=fingerprint:odd\r\n`) }),
    verifyFpTag(msk, { ...end, tag: undefined }),
  ];
  expect(verified).toEqual([true, false, false, false, false, false, false, false]);
});

function connect(handlers: Partial<HubHandlers>) {
  const sent: HubOutboundFrame[] = [];
  const send = async (frame: HubOutboundFrame) => {
    // Throwing inside the async function rejects the promise, which is what makes the connection
    // send an error response instead. That response is short enough to pass.
    if (JSON.stringify(frame).length > 200) throw new Error('too large');
    sent.push(frame);
  };
  const missing = async () => {
    throw new Error('none');
  };
  return { sent, connection: new HostHubConnection('c', send, { invoke: missing, subscribe: missing, ...handlers }) };
}

test('every request from another device gets a response, even if the result is too large', async () => {
  const { sent, connection } = connect({
    invoke: async (channel, payload) => {
      if (channel === 'text') throw 'as it is';
      if (channel === 'odd') throw 1;
      return channel === 'long' ? 'x'.repeat(300) : payload;
    },
  });
  for (const channel of ['echo', 'long', 'text', 'odd'])
    await connection.handle({ t: 'req', id: channel, channel, payload: 1 });
  // `handle` does not wait for its response to be sent, and the refusal for `long` follows only
  // after the first send has failed. Hence the wait, and the sorting below.
  await vi.waitFor(() => expect(sent).toHaveLength(4));
  expect(sent.toSorted((a, b) => JSON.stringify(a).localeCompare(JSON.stringify(b)))).toEqual([
    { t: 'res', id: 'echo', ok: true, result: 1 },
    { t: 'res', id: 'long', ok: false, error: 'too large' },
    { t: 'res', id: 'odd', ok: false, error: 'unknown error' },
    { t: 'res', id: 'text', ok: false, error: 'as it is' },
  ]);
});

test('a subscription ends when it is replaced or canceled, or when the connection closes', async () => {
  const ended: string[] = [];
  // Keeps the last subscription pending until the connection has been closed.
  const late = Promise.withResolvers<void>();
  const { sent, connection } = connect({
    async subscribe(channel) {
      if (channel === 'late') await late.promise;
      return { snapshot: channel, unsubscribe: () => void ended.push(channel) };
    },
  });
  const subscribe = (id: string, channel: string) => connection.handle({ t: 'sub', id, channel });
  await subscribe('1', 'a');
  await subscribe('1', 'b');
  // `splice(0)` also empties the list, so the final check starts with `b`.
  expect([ended.splice(0), connection.subscriptionCount]).toEqual([['a'], 1]);
  await connection.handle({ t: 'unsub', id: '1' });
  await subscribe('2', 'c');
  const waiting = subscribe('3', 'late');
  connection.close();
  connection.close();
  late.resolve();
  await waiting;
  await connection.emit('news');
  // `late` arrives after closing, so it is ended at once and its snapshot is not sent. The three
  // frames are the snapshots of `a`, `b` and `c`; neither `unsub` nor the late event adds one.
  expect([ended, sent.length]).toEqual([['b', 'c', 'late'], 3]);
});

test('a device registers once with each host, and unregisters when the user turns it off', async () => {
  const started: { url: string; stopped: boolean }[] = [];
  // Holds one resolver per call of `start`, in call order.
  const coming: PromiseWithResolvers<void>[] = [];
  const hosts = new DeviceHosts({
    settings: settingsFor('https://quibnet.invalid'),
    deviceId: () => 'id',
    tokenFor: async () => 'token',
    handlersFor: () => ({}) as HubHandlers,
    registered() {},
    async start({ appUrl }) {
      const one = { url: appUrl, stopped: false };
      started.push(one);
      coming.push(Promise.withResolvers());
      await coming.at(-1)!.promise;
      return { origins: [], stop: () => void (one.stopped = true) };
    },
  });
  const notes = 'https://notes.quibnet.invalid';
  await hosts.ensure(notes);
  expect(started).toEqual([]); // without a key
  hosts.useKey(new Uint8Array(32));
  // Both calls pass the first check, because the site is marked only after the token has arrived.
  // The check after that wait stops the second. With the general registration begun by `useKey`,
  // and the untrusted site ignored, two starts remain.
  void hosts.ensure(notes);
  void hosts.ensure(notes);
  void hosts.ensure('https://elsewhere.invalid');
  await vi.waitFor(() => expect(started).toHaveLength(2));
  expect(started.map(({ url }) => url).sort()).toEqual([
    'wss://notes.quibnet.invalid/rpc',
    'wss://quibnet.invalid/rpc',
  ]);
  coming[0]!.resolve();
  // Lets the first registration be stored before hosting is turned off. It is then stopped from
  // the map, while the second finds its signal aborted and stops itself.
  await new Promise(setImmediate);
  hosts.setHostEnabled(false);
  coming[1]!.resolve(); // registration was still in flight
  await vi.waitFor(() => expect(started.map(({ stopped }) => stopped)).toEqual([true, true]));
  await hosts.ensure(notes);
  expect(started).toHaveLength(2);

  // Turning hosting on again restarts only the general registration; an app's site waits for its
  // next `ensure`. Hence three starts, not four.
  hosts.setHostEnabled(true);
  await vi.waitFor(() => expect(started).toHaveLength(3));
  hosts.setDeviceLabel('  desk ');
  expect([proxyDeviceLabel(), loadProxyPrefs().hostEnabled]).toEqual(['desk', true]);
  // A blank name is left out of the file, and the computer's host name takes its place.
  hosts.setDeviceLabel('  ');
  const file = join(home, '.quib-vantle/proxy-settings.json');
  expect([proxyDeviceLabel(), readFileSync(file, 'utf8').trim()]).toEqual([hostname(), '{"hostEnabled":true}']);
  // Values of the wrong type are ignored: 0 does not turn hosting off, and the numeric name is
  // dropped.
  writeFileSync(file, '{"hostEnabled":0,"deviceLabel":7}');
  expect(loadProxyPrefs()).toEqual({ hostEnabled: true });
  hosts.end();
});

test("the socket URL matches the scheme of the host's address", () => {
  // The port is kept, and an address that cannot be parsed gives null, on which registration skips
  // the site.
  const urls = ['http://a.test:81', 'https://a.test', 'nonsense'].map(wsUrlFor);
  expect(urls).toEqual(['ws://a.test:81/rpc', 'wss://a.test/rpc', null]);
});
