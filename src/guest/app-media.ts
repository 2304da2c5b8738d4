/**
 * Cameras and microphones in the pages of the user's own apps: they get the ones that the user prefers, and the browser knows what is in
 * use. Ids differ between sites, so a preference is stored under the device's name.
 */
import type { PageHost } from '../shared/quib-host.ts';
import { trackSwitcher } from './switch-tracks.ts';

type Kind = 'videoinput' | 'audioinput';
type Preferred = Partial<Record<Kind, string>>;

const KINDS = ['video', 'audio'] as const;
/** Picker value for a muted device: black picture, no sound. */
const MUTED = '__mute__';
const QUIET_MS = 150;
const LOOK_MS = 1000;
/**
 * Limits how many players each look examines on pages full of them.
 */
const MOST_PLAYERS = 64;

export function preferDevices({ invoke, on }: PageHost): void {
  const { mediaDevices } = navigator;
  if (!mediaDevices) return;
  const tell = (channel: string, payload: object = {}) => invoke('quibNative:invoke', { channel, payload });
  const quietly = (work: Promise<unknown>) => void work.catch(() => {});
  const ask = mediaDevices.getUserMedia.bind(mediaDevices);
  const streams = new Set<MediaStream>();
  const switcher = trackSwitcher();
  // Holds the promise rather than its answer, so that requests made at the same time share one
  // question. A failed question counts as having no preferences.
  let preferred: Promise<Preferred> | null = null;
  let told = '';
  let timer = 0;

  const preferences = () =>
    (preferred ??= tell('media.getPreferred').then(
      (answer) => answer as Preferred,
      (): Preferred => ({}),
    ));

  // Gives an empty string if nothing is preferred, the kind is muted, or no present device
  // matches. A device without a visible label is compared by its ID instead.
  const deviceFor = async (kind: Kind): Promise<string> => {
    const wanted = (await preferences())[kind];
    if (!wanted || wanted === MUTED) return '';
    const devices = await mediaDevices.enumerateDevices();
    return devices.find((one) => one.kind === kind && wanted === (one.label || one.deviceId))?.deviceId ?? '';
  };

  /** The page's constraints, with the user's preferred devices wherever the page has not chosen one. */
  const preferring = async (wish: MediaStreamConstraints): Promise<MediaStreamConstraints> => {
    const better = { ...wish };
    for (const kind of KINDS) {
      const { [kind]: given } = wish;
      // A kind that the page didn't request stays out, and a device that the page named itself
      // wins over the preference.
      if (!given || (given !== true && given.deviceId !== undefined)) continue;
      const deviceId = await deviceFor(`${kind}input`);
      // For example, a video wish of true becomes an object with only the exact deviceId, while a
      // wish with a width keeps that width. "exact" makes the engine fail rather than silently
      // take another device.
      if (deviceId) better[kind] = { ...(given === true ? {} : given), deviceId: { exact: deviceId } };
    }
    return better;
  };

  /** Requests camera and microphone together, so that the user sees one prompt. */
  const capture = async (wish: MediaStreamConstraints): Promise<MediaStream> => {
    const better = await preferring(wish);
    const stream = await ask(better).catch((error: DOMException) => {
      // A refusal goes straight to the page, since asking again could prompt the user twice. After
      // any other error, such as a preferred camera that can't be opened, the page's own wish gets
      // a try.
      if (error.name === 'NotAllowedError') throw error;
      return ask(wish);
    });
    // Device names are hidden until the page may use one, so we look again.
    const best = await preferring(wish);
    // A second request is needed only if the names now visible led to a different device. The
    // first stream is stopped only once the second exists, so a failure here still leaves the page
    // with a working stream.
    const second = JSON.stringify(best) === JSON.stringify(better) ? null : await ask(best).catch(() => null);
    if (second) for (const track of stream.getTracks()) track.stop();
    return second ?? stream;
  };

  // Works out what is in use and tells the browser only if that differs from the last report.
  // While any captured track is live it schedules itself again; otherwise it waits for the next
  // capture or player event.
  const look = () => {
    if (window !== top) return;
    for (const stream of streams) if (!stream.active) streams.delete(stream);
    const tracks = [...streams]
      .flatMap((stream) => stream.getTracks())
      .filter(({ readyState }) => readyState === 'live');
    // This timer is shared with the delayed look below, so at most one look is pending.
    clearTimeout(timer);
    if (tracks.length > 0) timer = window.setTimeout(look, LOOK_MS); // pages release devices without any event
    const players = [...document.querySelectorAll<HTMLMediaElement>('audio, video')].slice(0, MOST_PLAYERS);
    const use = {
      video: tracks.some(({ kind }) => kind === 'video'),
      audio: tracks.some(({ kind }) => kind === 'audio'),
      speaker: players.some(({ paused, ended }) => !paused && !ended),
    };
    if (JSON.stringify(use) === told) return;
    told = JSON.stringify(use);
    quietly(tell('media.inuse', use));
  };

  const report = async () => {
    const devices = await mediaDevices.enumerateDevices();
    await tell('media.devices', { devices: devices.map(({ kind, deviceId, label }) => ({ kind, deviceId, label })) });
  };

  on('quibNative:event', (message) => {
    const { event, data } = message as { event: string; data: { kind: Kind; deviceId: string } };
    if (event !== 'media.usedevice') return;
    // Replaced at once by a promise that includes the new choice, so the request for a new track
    // below, and any capture starting now, already waits for it.
    preferred = preferences().then((all) => ({ ...all, [data.kind]: data.deviceId }));
    const kind = KINDS.find((one) => data.kind === `${one}input`);
    const isMuted = data.deviceId === MUTED;
    if (kind)
      void switcher.change(
        kind,
        async () => (isMuted ? madeUp(kind) : (await ask(await preferring({ [kind]: true }))).getTracks()[0]!),
        isMuted,
      );
  });

  // Muted kinds are taken out of the real request and filled with made-up tracks. If a page wants
  // both and the camera is muted, only the microphone is requested and a black track is added. If
  // nothing real remains, the engine isn't asked at all, because it rejects a request with neither
  // kind.
  mediaDevices.getUserMedia = async (constraints = {}) => {
    const chosen = await preferences();
    const muted = KINDS.filter((kind) => constraints[kind] && chosen[`${kind}input`] === MUTED);
    const real = { ...constraints, ...Object.fromEntries(muted.map((kind) => [kind, false])) };
    const isMadeUp = muted.length > 0 && !real.video && !real.audio;
    const stream = isMadeUp ? new MediaStream() : await capture(real);
    for (const kind of muted) stream.addTrack(madeUp(kind));
    streams.add(stream);
    switcher.follow(stream);
    look();
    quietly(report());
    return stream;
  };

  // A player that pauses and plays again within this delay causes no report: the look on "play"
  // clears the timer and finds nothing changed.
  const later = () => {
    clearTimeout(timer);
    timer = window.setTimeout(look, QUIET_MS);
  };
  // Media events don't bubble, so they can be heard here only in the capture phase.
  addEventListener(
    'play',
    ({ target }) => {
      if (target instanceof HTMLMediaElement) look();
    },
    true,
  );
  for (const event of ['pause', 'ended', 'emptied']) addEventListener(event, later, true);
}

const madeUp = (kind: (typeof KINDS)[number]): MediaStreamTrack => (kind === 'video' ? blackTrack() : silentTrack());

function blackTrack(): MediaStreamTrack {
  const canvas = Object.assign(document.createElement('canvas'), { width: 1280, height: 720 });
  const draw = () => canvas.getContext('2d')?.fillRect(0, 0, canvas.width, canvas.height);
  draw();
  const track = canvas.captureStream(10).getVideoTracks()[0]!;
  // A canvas stream gets a new frame only when something is drawn, so the black is painted again
  // every 250 ms. Stopping a track fires no event, so the timer checks the state and ends itself.
  const timer = setInterval(() => (track.readyState === 'live' ? draw() : clearInterval(timer)), 250);
  return track;
}

/**
 * A running tone at zero volume gives the track a steady source of silent sound.
 */
function silentTrack(): MediaStreamTrack {
  const context = new AudioContext();
  const out = context.createMediaStreamDestination();
  const [tone, volume] = [context.createOscillator(), context.createGain()];
  volume.gain.value = 0;
  tone.connect(volume).connect(out);
  tone.start();
  return out.stream.getAudioTracks()[0]!;
}
