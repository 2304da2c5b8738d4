/** Keeps an account's devices in step: each one's tabs, the sign-ins and the passkeys. */

import type { Identity } from '../identities/index.ts';
import { type Capability, perIdentity, type Shell } from '../shell/index.ts';
import { deviceCommands } from './devices.ts';
import type { SyncEngine } from './engine.ts';

export type { DeviceDock, DockEnvelope, DockSessionInfo, SyncEngine } from './engine.ts';
export type { KeyedService, KeyHeld } from './keyed-services.ts';

/** Why this device takes no part, or how far it is. */
export type SyncState =
  | { is: 'off' }
  | { is: 'signed-out' }
  /** Without the system's keyring the key could only be kept for everybody to read. */
  | { is: 'no-keyring' }
  | { is: 'connecting' }
  /** Another device has to allow it, and shows the same six characters. */
  | { is: 'asking'; code: string }
  | { is: 'refused' }
  | { is: 'ready' };

/** The sync of one account, which lives as long as that is open. */
export type IdentitySync = {
  readonly state: SyncState;
  onState(listener: (state: SyncState) => void): () => void;
  /** Null when sync is off. Its socket is there for web apps also when this device has no key. */
  readonly engine: SyncEngine | null;
  /** Asks the account's other devices for the key once more. */
  requestEnrollment(): void;
};

const syncs = perIdentity(
  (): IdentitySync => ({
    state: { is: 'off' },
    onState: () => () => {},
    engine: null,
    requestEnrollment() {},
  }),
);

/** Null for a private session. */
export const syncOf = (shell: Shell, identity: Identity): IdentitySync | null =>
  identity.kind === 'private' ? null : syncs.of(shell, identity);

export const sync: Capability = { name: 'sync', commands: deviceCommands(syncOf) };
