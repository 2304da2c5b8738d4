/**
 * The user's choice of camera, microphone, and speaker, in the pages of all sites except the user's own apps, which have more control.
 * The main process names devices only to sites that can use them, and the engine names them only after a page has used one. So the first
 * call takes any device, and then switches to the chosen one.
 */
import { CHOSEN_DEVICES, type ChosenDevices, USED_DEVICES, type UsedDevices } from '../../shared/page-questions.ts';
import type { PageHost } from '../../shared/quib-host.ts';
import { standIn } from '../stand-in.ts';
import { trackSwitcher } from '../switch-tracks.ts';

const KINDS = ['video', 'audio'] as const;
/** Pages release devices without any event, so we poll. */
const LOOK_MS = 1000;

export function takeChosenDevices(host: PageHost): void {
  if (!globalThis.MediaDevices) return; // not in plain http pages
  const engine = MediaDevices.prototype.getUserMedia;
  const switcher = trackSwitcher();
  let chosen: ChosenDevices | null = null;

  const idOf = async (devices: MediaDevices, kind: MediaDeviceKind) => {
    const name = chosen?.[kind];
    return name && (await devices.enumerateDevices()).find((one) => one.kind === kind && one.label === name)?.deviceId;
  };
  /** The page's constraints, with the user's chosen devices unless the page specifies one. Null if nothing changes. */
  const better = async (devices: MediaDevices, wish: MediaStreamConstraints, stream?: MediaStream) => {
    let changed: MediaStreamConstraints | null = null;
    for (const kind of KINDS) {
      const given = wish[kind];
      if (!given || (given !== true && given.deviceId !== undefined)) continue;
      const deviceId = await idOf(devices, `${kind}input`);
      if (!deviceId || stream?.getTracks().some((track) => track.getSettings().deviceId === deviceId)) continue;
      changed = { ...(changed ?? wish), [kind]: { ...(given === true ? {} : given), deviceId: { exact: deviceId } } };
    }
    return changed;
  };
  let timer = 0;
  let told = '';
  const look = () => {
    const used = switcher.used();
    const uses = (kind: string) => used.some((one) => one.kind === kind);
    const next: UsedDevices = { video: uses('video'), audio: uses('audio'), names: used.map(({ label }) => label) };
    if (JSON.stringify(next) !== told) host.send(USED_DEVICES, next);
    told = JSON.stringify(next);
    timer = used.length > 0 ? window.setTimeout(look, LOOK_MS) : 0;
  };
  const watch = (stream: MediaStream) => {
    switcher.follow(stream);
    if (!timer) look();
  };
  host.on(CHOSEN_DEVICES, (now) => {
    const before = chosen;
    chosen = now as ChosenDevices;
    for (const kind of KINDS) {
      const name = chosen[`${kind}input`];
      if (switcher.used().length === 0 || before?.[`${kind}input`] === name) continue;
      void switcher.change(kind, async (old) => {
        const { deviceId: _, ...wish } = old.getConstraints();
        const deviceId = await idOf(navigator.mediaDevices, `${kind}input`);
        if (name && !deviceId) return null; // the chosen device has been unplugged
        const given = { ...wish, ...(deviceId && { deviceId: { exact: deviceId } }) };
        const stream = await engine.call(navigator.mediaDevices, { [kind]: given });
        return stream.getTracks()[0] ?? null;
      });
    }
  });

  standIn(
    MediaDevices.prototype,
    'getUserMedia',
    () =>
      async function (wish) {
        const known = chosen && wish ? await better(this, wish) : null;
        const first =
          known &&
          (await engine.call(this, known).catch((error: DOMException) => {
            if (error.name === 'NotAllowedError') throw error; // the user said no, and must not be asked again
            return null; // the chosen device may be in use
          }));
        const stream = first ?? (await engine.call(this, wish));
        chosen = (await host.invoke(CHOSEN_DEVICES).catch(() => null)) as ChosenDevices | null;
        watch(stream);
        if (!chosen || !wish) return stream;
        const next = first ? null : await better(this, wish, stream);
        const second = next && (await engine.call(this, next).catch(() => null));
        if (!second) return stream;
        for (const track of stream.getTracks()) track.stop();
        watch(second);
        return second;
      },
  );
}
