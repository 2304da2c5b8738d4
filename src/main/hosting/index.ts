/** Lets the user's other devices use this one: their apps can do here whatever the same apps can do when they run here. */
import { join } from 'node:path';
import { ownSignIns } from '../accounts/index.ts';
import { activateBackground, trayWindows } from '../background/index.ts';
import { deviceId, thisMachine } from '../base/device-id.ts';
import { quibDir } from '../base/paths.ts';
import { ServiceSocket } from '../base/service-socket.ts';
import { log } from '../base/ulog.ts';
import type { Identity } from '../identities/index.ts';
import { showRemoteDesktopsSettings } from '../settings-windows/index.ts';
import { type AppCalls, type Capability, perIdentity, perShell, type Shell } from '../shell/index.ts';
import { getTasks } from '../tasks/index.ts';
import { SOCKET_PATH } from '../../shared/service-socket.ts';
import { isServiceOrigin } from '../../shared/settings.ts';
import { serveCodingRuns } from './coding-run-host.ts';
import { buildClientHandlers } from './client-handlers.ts';
import { DeviceHosts } from './device-hosts.ts';
import { fpTag, verifyFpTag } from './proxy-crypto.ts';
import { loadProxyPrefs, proxyDeviceLabel } from './proxy-prefs.ts';

export { proxyDeviceLabel } from './proxy-prefs.ts';

/**
 * Identifies this computer to the user's other devices. Push messages have an id of their own, which stays with the files: with a shared one,
 * computers with a copy of the same home folder could not reach each other.
 */
const hostId = () => deviceId(join(quibDir(), 'host-id'), thisMachine());

const hosts = perShell(
  (shell) =>
    new DeviceHosts({
      settings: shell.settings,
      deviceId: hostId,
      tokenFor: (origin) => tokenFor(shell, origin),
      handlersFor: (origin) => buildClientHandlers(shell, origin),
      registered: () => activateBackground(shell),
    }),
);

const coding = perIdentity(() => ({ isStarted: false }));

/** The user's sign-in token is only sent to the service. Other sites get an empty one. */
const tokenFor = async (shell: Shell, origin: string): Promise<string> =>
  isServiceOrigin(origin, shell.settings) ? ownSignIns.of(shell, shell.identities.default).token() : '';

const calls: AppCalls = {
  'proxy.signFingerprint'({ origin: site }, end, shell) {
    const { msk } = hosts.of(shell);
    if (!msk) throw new Error('proxy: not enrolled (no MSK)');
    return { tag: fpTag(msk, { ...end, site }) };
  },
  'proxy.verifyFingerprint'({ origin: site }, end, shell) {
    const { msk } = hosts.of(shell);
    return { ok: msk !== null && verifyFpTag(msk, { ...end, site }) };
  },
  'proxy.self': () => ({ deviceId: hostId(), deviceLabel: proxyDeviceLabel() }),
};

export const hosting: Capability = {
  name: 'hosting for other devices',
  start(shell) {
    trayWindows.of(shell).remoteDesktops = () => openRemoteDesktops(shell);
    return () => hosts.of(shell).end();
  },
  worksUnseen: (shell) =>
    hosts.of(shell).activeOrigins.length > 0 ? ['What your other devices are doing on this computer'] : [],
  calls,
  commands: {
    async 'remote-desktops'({ shell }) {
      await openRemoteDesktops(shell);
      return { ok: true };
    },
  },
};

/** An app's page called the main process here. Pages of the same site on other devices may want to as well, and must find this device. */
export const hostFor = (shell: Shell, origin: string): void => void hosts.of(shell).ensure(origin);

/** Follows the signed-in user until the browser quits. `device` is this device's id on the coding site. */
export function startCodingRunHost(shell: Shell, device: string): void {
  const { identities, settings } = shell;
  const identity = identities.default;
  const { ends, closed } = identity;
  const state = coding.of(shell, identity);
  if (state.isStarted) return;
  state.isStarted = true;
  const url = `${settings.codingOrigin.replace(/^http/, 'ws')}${SOCKET_PATH}`;
  let current = '';
  let socket: ServiceSocket | null = null;
  const follow = async () => {
    const token = await tokenFor(shell, settings.codingOrigin).catch(() => '');
    if (token === current || closed.aborted) return;
    current = token;
    socket?.close();
    socket = null;
    if (!token) return;
    socket = new ServiceSocket({ url, getUrlParams: (own) => ({ token: own }) });
    serveCodingRuns(socket, {
      deviceId: device,
      codingOrigin: settings.codingOrigin,
      isQuitting: () => shell.state.shellLayoutQuitting,
      tasks: getTasks(shell),
    });
    socket.connect(token).catch((error: Error) => log('[codingRunHost] not connected:', error.message));
  };
  ends.defer(ownSignIns.of(shell, identity).on('changed', () => void follow()));
  ends.defer(() => socket?.close());
  void follow();
}

/** Lets other devices connect for as long as this device has the account's key. */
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
