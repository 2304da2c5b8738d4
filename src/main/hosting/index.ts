/** This device works for the user's others: their apps reach what the same apps reach here. */
import { readAuthToken } from '../accounts/index.ts';
import { activateBackground, trayWindows } from '../background/index.ts';
import { deviceId } from '../base/device-id.ts';
import type { Identity } from '../identities/index.ts';
import { showRemoteDesktopsSettings } from '../settings-windows/index.ts';
import { type AppCalls, type Capability, perShell, type Shell } from '../shell/index.ts';
import { isServiceOrigin } from '../../shared/settings.ts';
import { buildClientHandlers } from './client-handlers.ts';
import { DeviceHosts } from './device-hosts.ts';
import { fpTag, verifyFpTag } from './proxy-crypto.ts';
import { loadProxyPrefs, proxyDeviceLabel } from './proxy-prefs.ts';

const hosts = perShell(
  (shell) =>
    new DeviceHosts({
      settings: shell.settings,
      deviceId,
      tokenFor: async (origin) =>
        isServiceOrigin(origin, shell.settings)
          ? readAuthToken(shell.identities.default.session.cookies, shell.settings)
          : '',
      handlersFor: (origin) => buildClientHandlers(shell, origin),
      registered: () => activateBackground(shell),
    }),
);

const calls: AppCalls = {
  'proxy.signFingerprint'(_, { role, fingerprint }, shell) {
    const { msk } = hosts.of(shell);
    if (!msk) throw new Error('proxy: not enrolled (no MSK)');
    return { tag: fpTag(msk, role, fingerprint) };
  },
  'proxy.verifyFingerprint'(_, { role, fingerprint, tag }, shell) {
    const { msk } = hosts.of(shell);
    return { ok: msk !== null && verifyFpTag(msk, role, fingerprint, tag) };
  },
  'proxy.self': () => ({ deviceId: deviceId(), deviceLabel: proxyDeviceLabel() }),
};

export const hosting: Capability = {
  name: 'hosting for other devices',
  start(shell) {
    trayWindows.of(shell).remoteDesktops = () => openRemoteDesktops(shell);
    return () => hosts.of(shell).end();
  },
  calls,
  commands: {
    async 'remote-desktops'({ shell }) {
      await openRemoteDesktops(shell);
      return { ok: true };
    },
  },
};

/** An app's page has asked for something here, so its site's other pages may want to as well. */
export const hostFor = (shell: Shell, origin: string): void => void hosts.of(shell).ensure(origin);

/** For as long as this device has the account's key. */
export function hostWithKey({ shell, identity, msk, ends }: Held): void {
  if (identity.kind !== 'default') return;
  hosts.of(shell).useKey(msk);
  ends.defer(() => hosts.of(shell).useKey(null));
}

type Held = { shell: Shell; identity: Identity; msk: Uint8Array; ends: DisposableStack };

async function openRemoteDesktops(shell: Shell): Promise<void> {
  const own = hosts.of(shell);
  await showRemoteDesktopsSettings(shell.platform, {
    getSettings: () => ({
      hostEnabled: loadProxyPrefs().hostEnabled,
      deviceLabel: proxyDeviceLabel(),
      activeHosts: own.activeOrigins,
    }),
    setHostEnabled: (enabled) => own.setHostEnabled(enabled),
    setDeviceLabel: (label) => own.setDeviceLabel(label),
    onChange: (listener) => own.onChange(listener),
  });
}
