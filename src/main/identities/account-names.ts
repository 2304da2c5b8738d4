/** Where an account's data lives. A local id ends up in paths and partition names, so each of these checks it first. */
import { randomUUID } from 'node:crypto';
import { join } from 'node:path';

export const DEFAULT_LOCAL_ID = 'default';
export const LOCAL_ID_RE = /^[a-z0-9][a-z0-9-]{0,63}$/;
export const ACCOUNTS_DIR = 'accounts';

const OF_ACCOUNT = 'persist:quib-account-';

export function accountPartition(localId: string): string {
  return checked(localId) === DEFAULT_LOCAL_ID ? '' : OF_ACCOUNT + localId;
}

export function accountDataRoot(userData: string, localId: string): string {
  return checked(localId) === DEFAULT_LOCAL_ID ? userData : join(userData, ACCOUNTS_DIR, localId);
}

/** The folder of the account that uses the partition. Null if none does, as with private sessions. */
export function partitionDataRoot(userData: string, partition: string): string | null {
  if (partition === '') return userData;
  return partition.startsWith(OF_ACCOUNT) ? accountDataRoot(userData, partition.slice(OF_ACCOUNT.length)) : null;
}

export function accountSitePermissionsPath(userData: string, localId: string): string {
  return join(accountDataRoot(userData, localId), 'site-permissions.json');
}

export function isDeletableRoot(localId: string): boolean {
  return localId !== DEFAULT_LOCAL_ID && LOCAL_ID_RE.test(localId);
}

export function profileDataRoot(userData: string, id: string): string {
  if (id === DEFAULT_LOCAL_ID) throw new Error('The default account has no profile data root.');
  return accountDataRoot(userData, id);
}

/** Without "persist:", the partition is kept in memory and deleted with its last page. */
export const privatePartition = (sessionId: string): string => `private-${sessionId}`;
export const createPrivateSessionId = (): string => randomUUID();

function checked(localId: string): string {
  if (!LOCAL_ID_RE.test(localId)) throw new Error('Invalid account local id.');
  return localId;
}
