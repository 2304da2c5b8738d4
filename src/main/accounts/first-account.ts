/**
 * Deletes the first account's data, which is in the main folder together with that of the whole browser. As with other profiles, it is
 * moved aside first, and moved back unless everything else can be deleted too.
 */
import { existsSync, mkdirSync, readdirSync, renameSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { forgetFilesIn } from '../base/files.ts';
import { ACCOUNTS_DIR } from '../identities/index.ts';
import { type ProfileRetirement, tabIdsFromSession } from './profile-retirement.ts';

/** Names of the first account's files in the main folder; add yours here. Files that start with one of these and a dot are included. */
const ITS_OWN = [
  'ads-allowed.json',
  'app-secrets.json',
  'chrome-config.json',
  'chrome-session.json',
  'chrome-window-state.json',
  'cookie-sync',
  'dock-store.json',
  'dock-sync.json',
  'download-history.json',
  'extensions.json',
  'github-token.bin',
  'history',
  'letters.json',
  'notifying-pages.json',
  'own-sign-in.json',
  'passkey-sync.json',
  'password-generation-policy.json',
  'password-vault.bin',
  'push-subscriptions.json',
  'recently-closed-windows.json',
  'site-permissions.json',
  'sync-account.json',
  'sync-escrow.json',
  'tab-storage',
  'tab-thumbs',
  'trusted-certificates.json',
  'webauthn-credentials.json',
  'webauthn-pin.json',
];
const STORAGE_FILE = 'storage-local.json';
const PREFIX = '.first-account-';

export function stageFirstRetirement(userData: string, nonce: string): ProfileRetirement {
  const stagedRoot = join(userData, ACCOUNTS_DIR, PREFIX + nonce);
  const tabIds = tabIdsFromSession(userData);
  mkdirSync(stagedRoot, { recursive: true });
  const retirement = {
    ...{ root: userData, stagedRoot, tabIds },
    commit() {
      rmSync(stagedRoot, { recursive: true });
      for (const file of extensionStorages(userData)) rmSync(file, { force: true });
    },
    /** Files the browser has since written under the same names belong to nobody and are replaced. */
    rollback() {
      for (const name of readdirSync(stagedRoot)) {
        rmSync(join(userData, name), { recursive: true, force: true });
        renameSync(join(stagedRoot, name), join(userData, name));
      }
      rmSync(stagedRoot, { recursive: true });
    },
  };
  try {
    for (const name of ownNames(userData)) {
      renameSync(join(userData, name), join(stagedRoot, name));
      forgetFilesIn(join(userData, name));
    }
  } catch (error) {
    retirement.rollback();
    throw error;
  }
  return retirement;
}

/** Runs at startup. `isVacant`: the account was deleted, but the last run may have written files after that. */
export function settleFirstRetirement(userData: string, isVacant: boolean): void {
  const owner = join(userData, ACCOUNTS_DIR);
  for (const staged of existsSync(owner) ? readdirSync(owner).filter((name) => name.startsWith(PREFIX)) : []) {
    for (const name of isVacant ? [] : readdirSync(join(owner, staged)))
      if (!existsSync(join(userData, name))) renameSync(join(owner, staged, name), join(userData, name));
    rmSync(join(owner, staged), { recursive: true });
  }
  const left = isVacant
    ? [...ownNames(userData).map((name) => join(userData, name)), ...extensionStorages(userData)]
    : [];
  for (const path of left) rmSync(path, { recursive: true });
}

/** The extensions themselves are shared by all accounts. */
function extensionStorages(userData: string): string[] {
  const folder = join(userData, 'extensions');
  const files = existsSync(folder) ? readdirSync(folder).map((id) => join(folder, id, STORAGE_FILE)) : [];
  return files.filter((file) => existsSync(file));
}

const ownNames = (userData: string): string[] =>
  readdirSync(userData).filter((name) => ITS_OWN.some((own) => name === own || name.startsWith(`${own}.`)));
