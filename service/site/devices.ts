/** How an app reaches the user's other computers: it finds them through the service, proves who it is, and then talks to them directly. */
const place = () => `wss://${location.host.split('.').slice(1).join('.')}/rpc`;

export type Computer = { deviceId: string; deviceLabel: string };
/** One side of the connection, with proof that it belongs to the user. */
type End = { sdp: string; fpTag: string };
type FromService = {
  welcome?: unknown;
  emit?: 'rtc:error' | 'rtc:answer' | 'rtc:ice';
  data: End & { reason: string; candidate: RTCIceCandidateInit };
};
type FromComputer =
  | { t: 'evt'; event: string; data: unknown }
  | { t?: undefined; id: string; ok: boolean; result: unknown; error: string };

/** The user's computers that are currently online, including this one. */
export function computers(): Promise<Computer[]> {
  return new Promise((resolve, reject) => {
    const line = new WebSocket(place());
    line.onerror = () => reject(new Error('The service can’t be reached.'));
    line.onmessage = ({ data }) => {
      const { welcome, answer, result } = JSON.parse(data);
      if (welcome) line.send(JSON.stringify({ ask: 1, name: 'presence:query', input: {} }));
      if (answer !== 1) return;
      line.close();
      resolve(result.hosts);
    };
  });
}

/** What a page can do with another computer: the same calls as with its own. */
export type Reached = {
  /** Resolves when the connection has ended. */
  closed: Promise<void>;
  invoke(name: string, payload?: unknown): Promise<unknown>;
  follow(name: string, payload?: unknown): Promise<unknown>;
  on(event: string, listener: (data: unknown) => void): void;
  close(): void;
};

/** `spoil` tampers with the offer, as a man in the middle could. */
export function reach(deviceId: string, { spoil = (offer: End) => offer, patienceMs = 30_000 } = {}): Promise<Reached> {
  const line = new WebSocket(place());
  const peer = new RTCPeerConnection();
  const channel = peer.createDataChannel('hub');
  const say = (emit: string, data: object) => line.send(JSON.stringify({ emit, data: { to: deviceId, ...data } }));
  const waiting = new Map<string, PromiseWithResolvers<unknown>>();
  const listeners = new Map<string, (data: unknown) => void>();
  const early: RTCIceCandidateInit[] = [];
  let last = 0;

  const ask = (frame: object) => {
    const id = String(last++);
    const answer = Promise.withResolvers<unknown>();
    waiting.set(id, answer);
    channel.send(JSON.stringify({ id, ...frame }));
    return answer.promise;
  };
  channel.onmessage = ({ data }) => {
    const frame: FromComputer = JSON.parse(data);
    if (frame.t === 'evt') return listeners.get(frame.event)?.(frame.data);
    const asked = waiting.get(frame.id);
    waiting.delete(frame.id);
    if (frame.ok) asked?.resolve(frame.result);
    else asked?.reject(new Error(frame.error));
  };

  return new Promise((resolve, reject) => {
    const fail = (why: string) => {
      peer.close();
      line.close();
      reject(new Error(why));
    };
    const timer = setTimeout(() => fail('That computer isn’t responding.'), patienceMs);
    const closed = new Promise<void>((gone) => {
      const end = () => {
        for (const one of waiting.values()) one.reject(new Error('The connection has ended.'));
        gone();
      };
      channel.onclose = end;
      // If the other side disappears, the channel stays open on its own.
      peer.onconnectionstatechange = () => peer.connectionState === 'failed' && end();
    });
    channel.onopen = () => {
      clearTimeout(timer);
      line.close();
      resolve({
        closed,
        invoke: (name, payload) => ask({ t: 'req', channel: name, payload }),
        follow: (name, payload) => ask({ t: 'sub', channel: name, payload }),
        on: (event, listener) => void listeners.set(event, listener),
        close: () => peer.close(),
      });
    };
    line.onerror = () => fail('The service can’t be reached.');
    line.onmessage = async ({ data }) => {
      const { welcome, emit, data: said }: FromService = JSON.parse(data);
      try {
        if (welcome) {
          peer.onicecandidate = ({ candidate }) => candidate && say('rtc:ice', { candidate });
          await peer.setLocalDescription();
          const { sdp } = peer.localDescription!;
          say('rtc:offer', spoil({ sdp, fpTag: await sign(known(sdp)) }));
        }
        if (emit === 'rtc:error') fail(said.reason);
        if (emit === 'rtc:answer') {
          if (!(await isOwn(known(said.sdp), said.fpTag))) return fail('This is not one of your computers.');
          await peer.setRemoteDescription({ type: 'answer', sdp: said.sdp });
          for (const candidate of early.splice(0)) await peer.addIceCandidate(candidate);
        }
        if (emit !== 'rtc:ice') return;
        if (peer.remoteDescription) await peer.addIceCandidate(said.candidate);
        else early.push(said.candidate);
      } catch (error) {
        fail((error as Error).message);
      }
    };
  });
}

async function sign(fingerprint: string): Promise<string> {
  const { tag } = (await QuibNative!.invoke('proxy.signFingerprint', { role: 'client', fingerprint })) as {
    tag: string;
  };
  return tag;
}

async function isOwn(fingerprint: string, tag: string): Promise<boolean> {
  const proof = { role: 'host', fingerprint, tag };
  const { ok } = (await QuibNative!.invoke('proxy.verifyFingerprint', proof)) as { ok: boolean };
  return ok;
}

/** The single fingerprint in an SDP. More than one would mean that a man in the middle has added their own. */
function known(sdp: string): string {
  const all = new Set(
    [...sdp.matchAll(/^a=fingerprint:(\S+) (\S+)/gm)].map(
      ([, hash, pairs]) => `${hash!.toLowerCase()} ${pairs!.toUpperCase()}`,
    ),
  );
  const [only] = all;
  if (!only || all.size !== 1) throw new Error('This is not one of your computers.');
  return only;
}
