// How an app reaches the user's other computers: it finds them at the service, proves itself, and then talks to them without it.
const place = () => `wss://${location.host.split('.').slice(1).join('.')}/rpc`;

/** The user's computers that can be reached now, this one included. */
export function computers() {
  return new Promise((resolve, reject) => {
    const line = new WebSocket(place());
    line.onerror = () => reject(new Error('The service cannot be reached.'));
    line.onmessage = ({ data }) => {
      const { welcome, answer, result } = JSON.parse(data);
      if (welcome) line.send(JSON.stringify({ ask: 1, name: 'presence:query', input: {} }));
      if (answer !== 1) return;
      line.close();
      resolve(result.hosts);
    };
  });
}

/** `spoil` changes what is offered, as somebody in between could. */
export function reach(deviceId, { spoil = (offer) => offer, patienceMs = 30_000 } = {}) {
  const line = new WebSocket(place());
  const peer = new RTCPeerConnection();
  const channel = peer.createDataChannel('hub');
  const say = (emit, data) => line.send(JSON.stringify({ emit, data: { to: deviceId, ...data } }));
  const waiting = new Map();
  const listeners = new Map();
  const early = [];
  let last = 0;

  const ask = (frame) =>
    new Promise((resolve, reject) => {
      const id = String(last++);
      waiting.set(id, { resolve, reject });
      channel.send(JSON.stringify({ id, ...frame }));
    });
  channel.onmessage = ({ data }) => {
    const frame = JSON.parse(data);
    if (frame.t === 'evt') return listeners.get(frame.event)?.(frame.data);
    const { resolve, reject } = waiting.get(frame.id) ?? {};
    waiting.delete(frame.id);
    if (frame.ok) resolve?.(frame.result);
    else reject?.(new Error(frame.error));
  };

  return new Promise((resolve, reject) => {
    const fail = (why) => {
      peer.close();
      line.close();
      reject(new Error(why));
    };
    const timer = setTimeout(() => fail('That computer does not answer.'), patienceMs);
    const closed = new Promise((gone) => {
      const end = () => {
        for (const one of waiting.values()) one.reject(new Error('The connection has ended.'));
        gone();
      };
      channel.onclose = end;
      // When the other side goes without a word, the channel stays open by itself.
      peer.onconnectionstatechange = () => peer.connectionState === 'failed' && end();
    });
    channel.onopen = () => {
      clearTimeout(timer);
      line.close();
      resolve({
        closed,
        invoke: (name, payload) => ask({ t: 'req', channel: name, payload }),
        follow: (name, payload) => ask({ t: 'sub', channel: name, payload }),
        on: (event, listener) => listeners.set(event, listener),
        close: () => peer.close(),
      });
    };
    line.onerror = () => fail('The service cannot be reached.');
    line.onmessage = async ({ data }) => {
      const { welcome, emit, data: said } = JSON.parse(data);
      try {
        if (welcome) {
          peer.onicecandidate = ({ candidate }) => candidate && say('rtc:ice', { candidate });
          await peer.setLocalDescription();
          const { sdp } = peer.localDescription;
          const { tag } = await QuibNative.invoke('proxy.signFingerprint', { role: 'client', fingerprint: known(sdp) });
          say('rtc:offer', spoil({ sdp, fpTag: tag }));
        }
        if (emit === 'rtc:error') fail(said.reason);
        if (emit === 'rtc:answer') {
          const proof = { role: 'host', fingerprint: known(said.sdp), tag: said.fpTag };
          const { ok } = await QuibNative.invoke('proxy.verifyFingerprint', proof);
          if (!ok) return fail('This is not one of your computers.');
          await peer.setRemoteDescription({ type: 'answer', sdp: said.sdp });
          for (const candidate of early.splice(0)) await peer.addIceCandidate(candidate);
        }
        if (emit !== 'rtc:ice') return;
        if (peer.remoteDescription) await peer.addIceCandidate(said.candidate);
        else early.push(said.candidate);
      } catch (error) {
        fail(error.message);
      }
    };
  });
}

/** The one fingerprint of an end of the connection. Several would mean that somebody in between has added one of their own. */
function known(sdp) {
  const all = [...sdp.matchAll(/^a=fingerprint:(\S+) (\S+)/gm)].map(
    ([, hash, pairs]) => `${hash.toLowerCase()} ${pairs.toUpperCase()}`,
  );
  if (new Set(all).size !== 1) throw new Error('This is not one of your computers.');
  return all[0];
}
