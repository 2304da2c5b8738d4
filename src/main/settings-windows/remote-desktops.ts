import type { Platform } from '../../platform/index.ts';
import type { RemoteDesktops } from '../../windows/remote-desktops/contract.ts';

export type RemoteDesktopsDeps = {
  getSettings(): RemoteDesktops['given'];
  setHostEnabled(enabled: boolean): void;
  setDeviceLabel(label: string): void;
  /** Calls the listener when a device connects or disconnects. */
  onChange(listener: () => void): () => void;
};

export async function showRemoteDesktopsSettings(
  { openWindow }: Pick<Platform, 'openWindow'>,
  { getSettings, setHostEnabled, setDeviceLabel, onChange }: RemoteDesktopsDeps,
): Promise<void> {
  const window = await openWindow<RemoteDesktops>('remote-desktops', {
    title: 'Remote desktops',
    width: 560,
    height: 540,
    given: getSettings(),
  });
  const stop = onChange(() => window.say('hosts', getSettings().activeHosts));
  void window.answer.then(stop);
  window.on('allow-host', (allowed) => setHostEnabled(allowed));
  window.on('name-device', (label) => setDeviceLabel(label));
}
