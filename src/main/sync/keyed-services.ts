/** Everything that runs while this device has the account's key. */
import { hostWithKey } from '../hosting/index.ts';
import type { Identity } from '../identities/index.ts';
import type { Shell } from '../shell/index.ts';
import type { SyncEngine } from './engine.ts';
import { envelopes } from './from-devices.ts';
import { cookies } from './page-cookies.ts';
import { passkeySync } from './passkey-sync.ts';

/**
 * One key of one account. It begins as soon as the key is read, also without a network, and ends when the user signs out, the key
 * is replaced or destroyed, or the account closes.
 */
export type KeyHeld = {
  readonly shell: Shell;
  readonly identity: Identity;
  readonly engine: SyncEngine;
  readonly msk: Uint8Array;
  readonly keyId: string;
  readonly userId: string;
  /**
   * Called each time that the service can be written to from now on, and at once when it can be already. `storage` names what it
   * has stored for this account: another name than before means that it began empty.
   */
  onReady(listener: (storage: string) => void): void;
  /** Call this when the service no longer has everything that it confirmed. From then on its storage counts as another one. */
  hasLost(): void;
  /** Whether the service's storage can be written to now. */
  readonly isReady: boolean;
  readonly ends: DisposableStack;
};

/** Starts a service. One that throws is logged and does not stop the others. */
export type KeyedService = (held: KeyHeld) => void;

export const keyedServices: readonly KeyedService[] = [envelopes, cookies, passkeySync, hostWithKey];
