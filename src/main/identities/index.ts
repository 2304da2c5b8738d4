/** Who has data on this device: the default identity, other accounts, and private sessions, and where the data of each one is. */
export {
  ACCOUNTS_DIR,
  accountDataRoot,
  accountPartition,
  accountSitePermissionsPath,
  createPrivateSessionId,
  DEFAULT_LOCAL_ID,
  isDeletableRoot,
  partitionDataRoot,
  privatePartition,
  profileDataRoot,
} from './account-names.ts';
export { type AccountEntry, AccountStore } from './account-store.ts';
export { type Held, Identities, type Identity } from './identity.ts';
