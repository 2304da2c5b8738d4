import { useCallback, useEffect, useState } from 'react';
import { ask } from '../host/vantle.ts';
import { useDispatch } from '../state/store-context.ts';
import { Dialog } from '../ui/overlay/index.ts';
import './dialogs.css';

type Device = Pick<MediaDeviceInfo, 'deviceId' | 'kind' | 'label'>;
type Choices = Record<string, unknown>;

const KINDS = { videoinput: 'Camera', audioinput: 'Microphone', audiooutput: 'Speaker' };
/** The main process's names for the kinds of devices, as used when it reports their use. */
const USES = { videoinput: 'video', audioinput: 'audio', audiooutput: 'speaker' };
const PATIENCE_MS = 3000;
/** How often the picker checks which devices are in use: pages switch to another one within a moment, or keep the one they have. */
const LOOK_MS = 1000;
/** The engine's names for the system's default device. That device also has its own entry, so these are left out. */
const STAND_INS = ['', 'default', 'communications'];

export function MediaPicker() {
  const dispatch = useDispatch();
  return (
    <Dialog
      title="Camera & Microphone"
      width={330}
      onClose={() => dispatch({ ui: { dialog: null } })}
      data-id="media-picker"
    >
      <div className="form">
        <Devices />
      </div>
    </Dialog>
  );
}

function Devices() {
  const devices = useDevices();
  const [inUse, setInUse] = useState<Choices>({});
  const [used, setUsed] = useState<string[]>([]);
  const [chosen, setChosen] = useState<Choices>({});
  useEffect(() => {
    const look = async () => {
      const told = await ask('media-list');
      setInUse(told?.inUse ?? {});
      setUsed(told?.names ?? []);
      return told;
    };
    void look().then((told) => setChosen(told?.prefs ?? {}));
    const timer = setInterval(look, LOOK_MS);
    return () => clearInterval(timer);
  }, []);
  if (!devices) return <p className="form-note">Loading devices…</p>;
  const groups = Object.entries(KINDS)
    .map(([kind, label]) => ({ kind, label, names: namesOf(devices, kind, label) }))
    .filter(({ names }) => names.length > 0);
  if (groups.length === 0) return <p className="form-note">No camera, microphone, or speaker found on this device.</p>;
  const choose = async (kind: string, name: string) => {
    setChosen((all) => ({ ...all, [kind]: name }));
    const all = await ask('media-set-pref', { [kind]: name });
    if (all) setChosen(all);
  };
  return groups.map(({ kind, label, names }) => {
    const value = names.find((name) => name === chosen[kind]) ?? '';
    const real = value ? names.filter((name) => used.includes(name)) : [];
    const isUsed = (name: string) => (real.length > 0 ? real.includes(name) : name === value);
    const mark = (name: string) => (inUse[USES[kind as keyof typeof USES]] && isUsed(name) ? ' · in use' : '');
    return (
      <label key={kind} className="device-choice">
        {label}
        <select className="field" value={value} onChange={(event) => void choose(kind, event.target.value)}>
          <option value="">System default{mark('')}</option>
          {names.map((name) => (
            <option key={name} value={name}>
              {name}
              {mark(name)}
            </option>
          ))}
        </select>
      </label>
    );
  });
}

/** The names of the devices of one kind. Each site sees a device under a different ID, so devices are identified by name. */
const namesOf = (devices: Device[], kind: string, label: string): string[] => [
  ...new Set(devices.filter((one) => one.kind === kind).map((one, index) => one.label || `${label} ${index + 1}`)),
];

/** The user's devices; null until the engine has listed them. */
function useDevices(): Device[] | null {
  const [devices, setDevices] = useState<Device[] | null>(null);
  const look = useCallback(async () => {
    const all = await navigator.mediaDevices.enumerateDevices().catch(() => []);
    setDevices(all.filter(({ deviceId }) => !STAND_INS.includes(deviceId)));
  }, []);
  useEffect(() => {
    void look();
    const timer = setTimeout(() => setDevices((known) => known ?? []), PATIENCE_MS);
    navigator.mediaDevices.addEventListener('devicechange', look);
    return () => {
      clearTimeout(timer);
      navigator.mediaDevices.removeEventListener('devicechange', look);
    };
  }, [look]);
  return devices;
}
