/** Keeps an account's devices in step: each one's tabs, the sign-ins and the passkeys. */
import { startCodingRunHost } from '../hosting/index.ts';
import type { Identity } from '../identities/index.ts';
import { type Capability, perIdentity, type Shell, type ShellWindowContext } from '../shell/index.ts';
import { AccountSync, type SyncState } from './account-sync.ts';
import { deviceId } from './device-id.ts';
import { deviceCommands } from './devices.ts';
import type { SyncEngine } from './engine.ts';
import { earlyVisits } from './page-cookies.ts';
import { keyStore } from './key-store.ts';
import { type RecoveryAction, runRecovery } from './recovery.ts';
import { serviceCalls } from './service-hub.ts';

export type { SyncState } from './account-sync.ts';
export type { DeviceDock, DockEnvelope, DockSessionInfo, SyncEngine } from './engine.ts';
export type { KeyedService, KeyHeld } from './keyed-services.ts';

/** The sync of one account, which lasts as long as the account is open. */
export type IdentitySync = {
  readonly state: SyncState;
  onState(listener: (state: SyncState) => void): () => void;
  /** Null if sync is off. Web apps use its socket even if this device has no key. */
  readonly engine: SyncEngine | null;
  /** Asks the account's other devices for the key again. */
  requestEnrollment(): void;
};

/** Sync starts this long after the first page has loaded, so as not to slow it down. */
const AFTER_PAGE_MS = 500;
/** When sync starts in a window without a page, or in a browser that stays in the background. */
const WITHOUT_PAGE_MS = 8000;

const syncs = perIdentity((identity, shell) => new AccountSync(shell, identity));
const OFF: IdentitySync = { state: { is: 'off' }, onState: () => () => {}, engine: null, requestEnrollment() {} };
const isOff = ({ env }: Shell) => env.QUIB_DISABLE_SYNC === '1';

/** Null for a private session. */
export const syncOf = (shell: Shell, identity: Identity): IdentitySync | null =>
  identity.kind === 'private' ? null : isOff(shell) ? OFF : syncs.of(shell, identity);

export const sync: Capability = {
  name: 'sync',
  identityOpened(identity, shell) {
    if (identity.kind !== 'private' && !isOff(shell)) earlyVisits.of(shell, identity);
    startSoon(shell, identity, WITHOUT_PAGE_MS);
  },
  guestAttached({ shell, identity }, guest) {
    if (isDue(shell, identity)) guest.on('stop-loading', () => startSoon(shell, identity, AFTER_PAGE_MS));
  },
  focusChanged: ({ identity }, focused) => syncs.known(identity)?.setFocused(focused),
  calls: serviceCalls((shell, { identity }) => syncOf(shell, identity)),
  /** The key is deleted with the account. Otherwise, anyone who signs in as this person here could read everything without approval. */
  accountDeleted: ({ userId }, shell) => keyStore(shell).clear(userId),
  commands: {
    ...deviceCommands(syncOf),
    'sync-set-passphrase': (context) => changeRecovery(context, 'sync-set-passphrase'),
    'sync-recover-passphrase': (context) => changeRecovery(context, 'sync-recover-passphrase'),
    'sync-destroy-key': (context) => changeRecovery(context, 'sync-destroy-key'),
  },
};

const isDue = (shell: Shell, identity: Identity) =>
  identity.kind !== 'private' && !isOff(shell) && !syncs.known(identity)?.isStarted;

function startSoon(shell: Shell, identity: Identity, delayMs: number): void {
  if (!isDue(shell, identity)) return;
  const start = () => {
    syncs.of(shell, identity).start();
    startCodingRunHost(shell, deviceId.of(shell));
  };
  const timer = setTimeout(start, delayMs).unref();
  identity.ends.defer(() => clearTimeout(timer));
}

/** Changes the recovery passphrase or the key. Asks the user for everything it needs, in dialogs on the window. */
export function changeRecovery({ shell, win, identity }: ShellWindowContext, name: RecoveryAction): null {
  const sync = isOff(shell) ? null : syncs.of(shell, identity);
  void runRecovery(name, { sync, dialogs: shell.platform.dialogs, parent: win });
  return null;
}
