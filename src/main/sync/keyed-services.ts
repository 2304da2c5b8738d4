/** Everything that runs while this device has the account's key. */
import { hostWithKey } from '../hosting/index.ts';
import type { Identity } from '../identities/index.ts';
import type { Shell } from '../shell/index.ts';
import type { SyncEngine } from './engine.ts';
import { envelopes } from './from-devices.ts';
import { cookies } from './page-cookies.ts';
import { passkeySync } from './passkey-sync.ts';

/**
 * One key of one account. It starts as soon as the key is read, even without a network, and ends when the user signs out, the key is
 * replaced or destroyed, or the account closes.
 */
export type KeyHeld = {
  readonly shell: Shell;
  readonly identity: Identity;
  readonly engine: SyncEngine;
  readonly msk: Uint8Array;
  readonly keyId: string;
  readonly userId: string;
  /**
   * Calls the listener each time the service can be written to, and immediately if it already can. `storage` names what it has stored for
   * this account: a new name means that it started empty.
   */
  onReady(listener: (storage: string) => void): void;
  /** Call this if the service has lost something that it had confirmed. From then on, its storage counts as a different one. */
  hasLost(): void;
  /** Whether the service's storage can currently be written to. */
  readonly isReady: boolean;
  readonly ends: DisposableStack;
};

/** Starts a service. If it throws, the error is logged and the others still start. */
export type KeyedService = (held: KeyHeld) => void;

export const keyedServices: readonly KeyedService[] = [envelopes, cookies, passkeySync, hostWithKey];
