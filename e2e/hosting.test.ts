import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import { noKeyring, startWithKeyring } from './harness/keyring.ts';
import { type Page, until } from './harness/page.ts';

const SITE = 'https://notes.quibnet.test';

/** Without a way out the engine gives pages no line to others at all. */
const noWay = /\t00000000\t/.test(readFileSync('/proc/net/route', 'utf8')) ? '' : ' (skipped: no network)';
const why = noKeyring || noWay;

/**
 * How an app reaches a device of its user. `spoil` changes what is offered, as somebody in between could.
 */
const CLIENT = `globalThis.reach = async (deviceId, spoil = (offer) => offer) => {
  const line = new WebSocket('wss://quibnet.test/rpc');
  const say = (emit, data) => line.send(JSON.stringify({ emit, data: { to: deviceId, ...data } }));
  const peer = new RTCPeerConnection();
  const channel = peer.createDataChannel('hub');
  const known = (sdp) => {
    const [, hash, pairs] = /a=fingerprint:(\\S+) (\\S+)/.exec(sdp);
    return hash.toLowerCase() + ' ' + pairs.toUpperCase();
  };
  const waiting = new Map();
  const listeners = new Map();
  const early = [];
  let last = 0;
  const ask = (frame) => new Promise((resolve, reject) => {
    const id = String(last++);
    waiting.set(id, { resolve, reject });
    channel.send(JSON.stringify({ id, ...frame }));
  });
  channel.onmessage = ({ data }) => {
    const frame = JSON.parse(data);
    if (frame.t === 'evt') return listeners.get(frame.event)?.(frame.data);
    const { resolve, reject } = waiting.get(frame.id);
    if (frame.ok) resolve(frame.result);
    else reject(new Error(frame.error));
  };
  return new Promise((resolve, reject) => {
    channel.onopen = () => resolve({
      call: (channel, payload) => ask({ t: 'req', channel, payload }),
      follow: (channel, payload) => ask({ t: 'sub', channel, payload }),
      on: (event, listener) => listeners.set(event, listener),
      get state() { return channel.readyState; },
      close: () => peer.close(),
    });
    channel.onclose = () => document.title = 'closed';
    line.onmessage = async ({ data }) => {
      const { welcome, emit, data: said } = JSON.parse(data);
      if (welcome) {
        peer.onicecandidate = ({ candidate }) => candidate && say('rtc:ice', { candidate });
        await peer.setLocalDescription();
        const { sdp } = peer.localDescription;
        const { tag } = await QuibNative.invoke('proxy.signFingerprint', { role: 'client', fingerprint: known(sdp) });
        say('rtc:offer', spoil({ sdp, fpTag: tag }));
      }
      if (emit === 'rtc:error') reject(new Error(said.reason));
      if (emit === 'rtc:answer') {
        const proof = { role: 'host', fingerprint: known(said.sdp), tag: said.fpTag };
        const { ok } = await QuibNative.invoke('proxy.verifyFingerprint', proof);
        if (!ok) return reject(new Error('This is not my device.'));
        await peer.setRemoteDescription({ type: 'answer', sdp: said.sdp });
        for (const candidate of early.splice(0)) await peer.addIceCandidate(candidate);
      }
      if (emit === 'rtc:ice')
        peer.remoteDescription ? await peer.addIceCandidate(said.candidate) : early.push(said.candidate);
    };
  });
}; 0`;

const outcome = (page: Page, script: string) =>
  page.run(`(async () => ${script})().catch(({ message }) => 'Error: ' + message)`);

test.skipIf(why)(
  `another device proves itself, works here with the rights of its app, and is cut off when the user says so${why}`,
  async () => {
    await using cleanup = new AsyncDisposableStack();
    const app = await startWithKeyring(cleanup, { args: [`--url=${SITE}/`], start: false });
    const grants = join(app.home, '.quib-browser/grants.json');
    mkdirSync(dirname(grants));
    writeFileSync(grants, JSON.stringify({ origins: { [SITE]: { fs: 'scoped', process: ['bash'] } } }));
    await app.start();
    const notes = await app.tab('notes.quibnet.test');
    await until(() => app.output.includes('registered as host for https://quibnet.test'), 'the device at the service');
    await notes.run(CLIENT);
    const self = (await notes.run("QuibNative.invoke('proxy.self')")) as { deviceId: string };

    const reach = (spoil = '') => outcome(notes, `{ await reach('${self.deviceId}'${spoil}); return 'in'; }`);
    const refused = 'Error: fingerprint-auth-failed';
    expect(await reach(", ({ sdp }) => ({ sdp, fpTag: '0'.repeat(64) })")).toBe(refused);
    const other = "'a=fingerprint:sha-256 ' + Array(32).fill('AB').join(':') + '\\r\\n'";
    expect(await reach(`, ({ sdp, fpTag }) => ({ fpTag, sdp: sdp + ${other} })`)).toBe(refused);

    await notes.run(`reach('${self.deviceId}').then((device) => { globalThis.device = device; })`);
    await notes.run("QuibNative.invoke('fs.writeFile', { path: 'list', content: 'milk' })");
    expect(await outcome(notes, "device.call('fs.readFile', { path: 'list' })")).toEqual({ content: 'milk' });
    expect(await outcome(notes, "device.call('fs.readFile', { path: '/etc/passwd' })")).toContain('ScopeViolation');
    await notes.run("QuibNative.invoke('fs.writeFile', { path: 'long', content: 'x'.repeat(400000) })");
    expect(await outcome(notes, "device.call('fs.readFile', { path: 'long' })")).toContain('TooLarge');

    // More than one message takes, and what JSON writes with six signs for each.
    const script = 'head -c 200000 /dev/zero; seq 200000';
    const heard = await notes.run(`(async () => {
      const { id } = await device.call('process.spawn', { cmd: 'bash', args: ['-c', '${script}'] });
      let all = '';
      return new Promise((resolve) => {
        device.on('process.stdout:' + id, ({ chunk }) => (all += chunk));
        device.on('process.exit:' + id, ({ code }) => resolve([
          all === '\\0'.repeat(200000) + Array.from({ length: 200000 }, (_, index) => index + 1 + '\\n').join(''),
          code,
        ]));
      });
    })()`);
    expect(heard).toEqual([true, 0]);

    // What the user takes back is gone for the other device as well.
    await notes.run("QuibNative.invoke('permissions.revoke')");
    expect(await outcome(notes, "device.call('fs.readFile', { path: 'list' })")).toContain('PermissionDenied');

    const frame = await app.window();
    await frame.run("vantle.invoke('remote-desktops')");
    const window = await app.page('/blank.html');
    await window.until(`document.querySelector('#hosts').innerText === '${SITE}'`);
    await window.click('[role=switch]');
    await notes.until("document.title === 'closed'");
    await window.until("document.querySelector('#hosts').innerText.includes('No devices')");
  },
);
