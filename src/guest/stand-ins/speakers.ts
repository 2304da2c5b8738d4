import { standIn } from '../stand-in.ts';

/** Without camera and microphone access, a page only learns that there are speakers, as it would without us (see `speaker.ts`). */
export function hideSpeakers(): void {
  if (!globalThis.MediaDevices) return; // not in plain http pages
  const unnamed: MediaDeviceInfo = Object.create(MediaDeviceInfo.prototype, {
    ...Object.fromEntries(['deviceId', 'label', 'groupId'].map((name) => [name, { value: '', enumerable: true }])),
    kind: { value: 'audiooutput', enumerable: true },
    toJSON: { value: () => ({ deviceId: '', kind: 'audiooutput', label: '', groupId: '' }) },
  });
  standIn(
    MediaDevices.prototype,
    'enumerateDevices',
    (engine) =>
      async function () {
        const all = await engine.call(this);
        const inputs = all.filter(({ kind }) => kind !== 'audiooutput');
        const mayKnow = inputs.some(({ label }) => label !== '');
        return mayKnow || inputs.length === all.length ? all : [...inputs, unnamed];
      },
  );
}
