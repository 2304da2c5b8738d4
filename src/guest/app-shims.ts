/** Ordinary web calls that the engine leaves unanswered in a browser like this one, for the pages of the user's own apps. */
import type { PageHost } from '../shared/quib-host.ts';

const PATIENCE_MS = 15_000;

type Position = { lat: number; lng: number; accuracy: number; timestamp: number };

export function offerBadge({ invoke }: PageHost): void {
  const set = async (count: number) => {
    await invoke('quibNative:invoke', { channel: 'badge.set', payload: { count } });
  };
  Object.assign(navigator, {
    setAppBadge: (count?: unknown) => set(Math.max(0, Math.trunc(Number(count ?? 1)) || 0)),
    clearAppBadge: () => set(0),
  });
}

/** A few seconds after the last click, the engine returns an empty clipboard, even if the user allowed access (seen in 156). */
export function offerClipboard({ invoke }: PageHost): void {
  const { clipboard } = navigator;
  if (!clipboard) return;
  const read = clipboard.readText.bind(clipboard);
  clipboard.readText = async () => {
    const found = await read();
    if (found) return found;
    const answer = await invoke('quibNative:invoke', { channel: 'clipboard.read' }).catch(() => null);
    return (answer as { text: string } | null)?.text ?? '';
  };
}

/** The engine's own geolocation asks its vendor's service, which does not answer us. */
export function offerPosition({ invoke, on }: PageHost): void {
  const watches = new Map<number, PositionCallback>();
  const call = (channel: string) => invoke('quibNative:invoke', { channel, payload: {} });
  let last = 0;
  on('quibNative:event', (message) => {
    const { event, data } = message as { event: string; data: Position };
    if (event !== 'gps.position') return;
    for (const take of [...watches.values()]) take(positionOf(data));
  });
  const watch = (take: PositionCallback, fail?: PositionErrorCallback | null): number => {
    const id = ++last;
    watches.set(id, take);
    call('gps.start').catch(() => {
      if (watches.delete(id)) fail?.(errorOf(1, 'Denied'));
    });
    return id;
  };
  const clear = (id: number) => {
    if (watches.delete(id) && watches.size === 0) call('gps.stop').catch(() => {});
  };
  const geolocation: Pick<Geolocation, 'watchPosition' | 'clearWatch' | 'getCurrentPosition'> = {
    watchPosition: watch,
    clearWatch: clear,
    getCurrentPosition(take, fail) {
      const settle = (then: () => void) => {
        clearTimeout(timer);
        clear(id);
        then();
      };
      const timer = setTimeout(() => settle(() => fail?.(errorOf(3, 'Timeout'))), PATIENCE_MS);
      const id = watch(
        (position) => settle(() => take(position)),
        (error) => settle(() => fail?.(error)),
      );
    },
  };
  Object.defineProperty(navigator, 'geolocation', { value: geolocation, configurable: true });
}

function positionOf({ lat, lng, accuracy, timestamp }: Position): GeolocationPosition {
  const coords = { latitude: lat, longitude: lng, accuracy };
  const unknown = { altitude: null, altitudeAccuracy: null, heading: null, speed: null };
  return { coords: { ...coords, ...unknown }, timestamp } as GeolocationPosition;
}

const errorOf = (code: number, message: string) => ({ code, message }) as GeolocationPositionError;
