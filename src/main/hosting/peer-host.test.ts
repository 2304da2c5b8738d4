/** Two real ends of a line, without an engine. */
import { expect, test, vi } from 'vitest';
import { RTCPeerConnection } from 'werift';
import type { HubHandlers } from './connection.ts';
import { createHostPeer, type HostPeer, ownAddresses, type PeerSignal } from './peer-host.ts';
import { fpTag, parseFingerprint, verifyFpTag } from './proxy-crypto.ts';

const msk = new Uint8Array(32).fill(7);
const site = 'https://notes.test';

/**
 * Makes the tag a client sends with its offer. The defaults match the host's key and site;
 * overriding one gives a well-formed tag that must fail.
 */
const proof = (sdp: string, { key = msk, from = site } = {}) =>
  fpTag(key, { role: 'client', site: from, fingerprint: parseFingerprint(sdp)! });

/**
 * Joins a werift client to a host peer in the same process, handing signals straight across.
 * `spoil` can alter the offer just before delivery. It returns before the channel is open, so
 * callers must wait for that themselves.
 */
async function offer(handlers: HubHandlers, spoil = (sdp: string, tag: string) => ({ sdp, fpTag: tag })) {
  const client = new RTCPeerConnection({
    iceUseDefaultStunServer: false,
    compatibility: 'standard',
    ...ownAddresses(),
  });
  const channel = client.createDataChannel('hub');
  const told: PeerSignal[] = [];
  const connected: boolean[] = [];
  const host: HostPeer = createHostPeer({
    ...{ handlers, msk, site, iceServers: [], connected: (is) => connected.push(is) },
    async send(signal) {
      told.push(signal);
      if (signal.type === 'answer') await client.setRemoteDescription({ type: 'answer', sdp: signal.sdp });
      if (signal.type === 'ice') await client.addIceCandidate(signal.candidate as never);
    },
  });
  // Subscribed before `setLocalDescription`, which starts gathering, so that no early candidate is
  // missed.
  client.onIceCandidate.subscribe((candidate) => host.deliver({ type: 'ice', candidate: candidate?.toJSON() }));
  await client.setLocalDescription(await client.createOffer());
  const { sdp } = client.localDescription!;
  host.deliver({ type: 'offer', ...spoil(sdp, proof(sdp)) });
  const end = async () => {
    host.close();
    await client.close();
  };
  return { channel, told, connected, end };
}

test('an offer without valid proof is rejected and not answered', async () => {
  const handlers = {} as HubHandlers;
  // A well-formed fingerprint of 32 bytes. The third case inserts it ahead of the genuine one,
  // which stays in place, so the tag still fits one of the two.
  const other = `a=fingerprint:sha-256 ${Array(32).fill('AB').join(':')}\r\n`;
  for (const spoil of [
    (sdp: string) => ({ sdp, fpTag: proof(sdp, { key: new Uint8Array(32) }) }),
    (sdp: string) => ({ sdp, fpTag: proof(sdp, { from: 'https://other.test' }) }), // an app's server, reusing the proof for its own page
    (sdp: string, tag: string) => ({ sdp: sdp.replace(/^s=/m, `${other}s=`), fpTag: tag }), // a man in the middle adds its own fingerprint
  ]) {
    const { told, end } = await offer(handlers, spoil);
    // Comparing the whole list also shows that neither an answer nor a candidate was sent before
    // the error.
    await vi.waitFor(() => expect(told).toEqual([{ type: 'error', reason: 'fingerprint-auth-failed' }]));
    await end();
  }
});

// The long waits add up to 20 + 20 + 60 = 100 seconds, so the limit for the whole test has to be
// higher than that.
test('a connection carries calls both ways, applies backpressure, and closes for both sides', async () => {
  let isFlooding = true;
  let emitted = 0;
  const { channel, told, connected, end } = await offer({
    async invoke(name, payload, { emit, gone }) {
      if (name === 'long') return 'x'.repeat(300_000);
      if (name !== 'flood') return payload;
      const text = 'x'.repeat(50_000);
      // Awaiting each `emit` is what slows the loop to the channel's pace. Checking `gone` ends it
      // if the connection closes midway.
      for (; emitted < 200 && !gone.aborted; emitted++) await emit('news', text);
      isFlooding = false;
    },
    subscribe: async () => ({ snapshot: 1, unsubscribe() {} }),
  });
  const heard: { t: string; id?: string; event?: string; error?: string; result?: unknown }[] = [];
  channel.onMessage.subscribe((message) => heard.push(JSON.parse(String(message))));
  await vi.waitFor(() => expect(channel.readyState).toBe('open'), 20_000);
  const [answer] = told.filter((signal) => signal.type === 'answer');
  // The host proves its own fingerprint too, under the role `host`, so a client's tag would not
  // pass here.
  expect(verifyFpTag(msk, { role: 'host', site, fingerprint: parseFingerprint(answer!.sdp), tag: answer!.fpTag })).toBe(
    true,
  );

  // The id doubles as the channel name, which makes each response easy to match to its request.
  const ask = (id: string, payload?: unknown) => channel.send(JSON.stringify({ t: 'req', id, channel: id, payload }));
  ask('echo', { a: 'ä\0' });
  ask('long');
  await vi.waitFor(() => expect(heard).toHaveLength(2), 20_000);
  // The oversized result is replaced by an error under the same id, and the connection stays
  // usable for the next request.
  expect(heard).toEqual([
    { t: 'res', id: 'echo', ok: true, result: { a: 'ä\0' } },
    { t: 'res', id: 'long', ok: false, error: expect.stringContaining('TooLarge') },
  ]);
  ask('flood');
  await vi.waitFor(() => expect(emitted).toBeGreaterThan(0));
  // If `emit` resolved without waiting for the channel, all 200 rounds would finish before this
  // check and the flag would be false.
  expect(isFlooding).toBe(true); // ten megabytes are not buffered all at once
  // Filtered by event, because the response to `flood` itself arrives on the same channel.
  await vi.waitFor(() => expect(heard.filter(({ event }) => event === 'news')).toHaveLength(200), 60_000);
  await end();
  // Only the first and last reports are compared, so repeated ones in between would not matter.
  expect([connected[0], connected.at(-1)]).toEqual([true, false]);
  await vi.waitFor(() => expect(channel.readyState).toBe('closed'));
}, 120_000);
