/**
 * Switches what a page records to another camera or microphone while the recording continues. The page keeps its streams, its calls, and
 * the tracks that it knows. These stand for the new ones from then on; otherwise, someone who clicks "Mute" would still be heard.
 */

import { standIn, watchClass } from './stand-in.ts';
import { followSound } from './switch-sound.ts';

type Next = (old: MediaStreamTrack) => Promise<MediaStreamTrack | null>;
export type Switcher = {
  follow(stream: MediaStream): void;
  /** The devices that the page is actually using, whatever was chosen. */
  used(): { kind: string; label: string }[];
  /** `silent` if the next tracks are fake, because the user wants to be neither seen nor heard. */
  change(kind: 'audio' | 'video', next: Next, silent?: boolean): Promise<void>;
};

const SAID = ['enabled', 'muted', 'readyState', 'label', 'contentHint'] as const;
const DONE = ['stop', 'clone', 'getSettings', 'getConstraints', 'getCapabilities', 'applyConstraints'] as const;

/** Call this before the page's first script, which could define its own functions under the same names. */
export function trackSwitcher(): Switcher {
  const live = new Set<MediaStreamTrack>();
  const recorded = new WeakSet<MediaStreamTrack>();
  const streams = new Set<WeakRef<MediaStream>>();
  const connections = new Map<number, WeakRef<RTCPeerConnection>>();
  const known = new WeakSet<RTCPeerConnection>();
  const instead = new WeakMap<MediaStreamTrack, MediaStreamTrack>();
  const recorders = new Set<MediaRecorder>();
  /**
   * Old tracks that a recording still uses, since it would end if they changed. Everywhere else they are replaced, but their devices stay
   * in use until then.
   */
  const kept = new Set<MediaStreamTrack>();
  const silent = new WeakSet<MediaStreamTrack>();
  /** Tracks that the page processes frame by frame, which the engine supports for one device only. */
  const processed = new WeakSet<MediaStreamTrack>();
  const { stop } = MediaStreamTrack.prototype;
  const { addTrack, removeTrack } = MediaStream.prototype;
  const { enabled, label, readyState } = Object.getOwnPropertyDescriptors(MediaStreamTrack.prototype);
  const replaceTrack = globalThis.RTCRtpSender?.prototype.replaceTrack;
  let isWatching = false;
  let last: Promise<void> = Promise.resolve();

  const current = <Value>(value: Value): Value => {
    let now: unknown = value;
    while (now instanceof MediaStreamTrack && instead.has(now)) now = instead.get(now);
    return now as Value;
  };
  const sound = followSound(current, recorded);
  /** A page that passes in a replaced track means its replacement. */
  const wrap = (owner: object, name: string, before?: (self: never) => void) =>
    standIn(
      owner as Record<string, (...given: unknown[]) => unknown>,
      name,
      (engine) =>
        function (...given) {
          before?.(this as never);
          return engine.apply(this, given.map(current));
        },
    );
  const watchUses = () => {
    if (isWatching) return;
    isWatching = true;
    sound.watch();
    wrap(MediaRecorder.prototype, 'start', (recorder: MediaRecorder) => {
      letGo();
      recorders.add(recorder);
      recorder.addEventListener('stop', letGo);
    });
    for (const name of ['addTrack', 'removeTrack']) wrap(MediaStream.prototype, name);
    watchClass('MediaStream', (stream) => {
      for (const track of stream.getTracks()) if (instead.has(track)) swap(stream, track);
      if (stream.getTracks().some((track) => recorded.has(track))) streams.add(new WeakRef(stream));
    });
    watchClass('MediaStreamTrackProcessor', (_, [given]) =>
      processed.add((given as { track: MediaStreamTrack }).track),
    );
    standIn(
      MediaStream.prototype,
      'clone',
      (engine) =>
        function () {
          const copy = engine.call(this);
          if (this.getTracks().some((track) => recorded.has(track))) follow(copy);
          return copy;
        },
    );
    standIn(
      MediaStreamTrack.prototype,
      'clone',
      (engine) =>
        function () {
          const copy = engine.call(this);
          if (recorded.has(this)) add(copy);
          return copy;
        },
    );
    if (!replaceTrack) return;
    const note = (connection: RTCPeerConnection) => {
      if (known.has(connection)) return;
      known.add(connection);
      connections.set(connections.size, new WeakRef(connection));
    };
    for (const name of ['addTrack', 'addTransceiver', 'setLocalDescription', 'getSenders'])
      wrap(RTCPeerConnection.prototype, name, note);
    wrap(RTCRtpSender.prototype, 'replaceTrack');
  };

  const speakFor = (old: MediaStreamTrack, next: MediaStreamTrack) => {
    instead.set(old, next);
    for (const name of SAID)
      Object.defineProperty(old, name, {
        get: () => next[name],
        set: (value: never) => Reflect.set(next, name, value),
        configurable: true,
      });
    for (const name of DONE)
      Object.defineProperty(old, name, {
        value: (...given: never[]) => (next[name] as (...given: never[]) => unknown)(...given),
        configurable: true,
      });
    Object.defineProperties(next, {
      id: { value: old.id, configurable: true }, // pages identify tracks by id
      enabled: {
        get: () => enabled.get!.call(next),
        set(value) {
          enabled.set!.call(next, value);
          hush();
        },
        configurable: true,
      },
      stop: {
        value() {
          stop.call(next);
          for (const one of kept) if (current(one) === next) stop.call(one);
        },
        configurable: true,
      },
    });
    for (const type of ['ended', 'mute', 'unmute'])
      next.addEventListener(type, () => old.dispatchEvent(new Event(type)));
  };

  const replace = async (old: MediaStreamTrack, next: MediaStreamTrack) => {
    next.enabled = old.enabled;
    next.contentHint = old.contentHint;
    for (const [number, reference] of connections) {
      const connection = reference.deref();
      if (!connection || connection.connectionState === 'closed') connections.delete(number);
      else
        for (const sender of connection.getSenders())
          if (sender.track === old) await replaceTrack!.call(sender, next).catch(() => {});
    }
    speakFor(old, next);
    add(next);
    sound.change(next);
    kept.add(old);
    letGo();
    hush();
  };
  /** Mutes recordings as well when the page mutes the track. */
  const hush = () => {
    for (const old of kept) enabled.set!.call(old, current(old).enabled && !silent.has(current(old)));
  };
  const letGo = () => {
    for (const one of recorders) if (one.state === 'inactive') recorders.delete(one);
    const shown = [...document.querySelectorAll<HTMLMediaElement>('audio, video')].map(({ srcObject }) => srcObject);
    for (const old of kept) {
      if (processed.has(old) || [...recorders].some(({ stream }) => stream.getTracks().includes(old))) continue;
      kept.delete(old);
      for (const stream of new Set([...[...streams].map((one) => one.deref()), ...shown]))
        if (stream instanceof MediaStream && stream.getTracks().includes(old)) swap(stream, old);
      stop.call(old);
    }
  };
  const swap = (stream: MediaStream, old: MediaStreamTrack) => {
    removeTrack.call(stream, old);
    addTrack.call(stream, current(old));
  };

  const change = async (kind: string, next: Next, isSilent: boolean) => {
    for (const old of tracks()) {
      if (old.kind !== kind || instead.has(old) || (processed.has(old) && !isSilent)) continue;
      const found = await next(old).catch(() => null);
      if (!found) continue;
      if (isSilent) silent.add(found);
      if (old.readyState === 'live') await replace(old, found);
      else found.stop(); // the page has hung up in the meantime
    }
  };

  const tracks = () => {
    for (const track of live) if (readyState.get!.call(track) === 'ended') live.delete(track);
    return [...live];
  };
  const add = (track: MediaStreamTrack) => {
    live.add(track);
    recorded.add(track);
  };
  const follow = (stream: MediaStream) => {
    watchUses();
    for (const one of streams) if (!one.deref()?.active) streams.delete(one);
    streams.add(new WeakRef(stream));
    stream.getTracks().forEach(add);
  };

  return {
    follow,
    used: () => tracks().map((track) => ({ kind: track.kind, label: label.get!.call(track) })),
    /** Changes run one at a time: two in quick succession would both replace the same track. */
    change: (kind, next, isSilent = false) => (last = last.then(() => change(kind, next, isSilent))),
  };
}
