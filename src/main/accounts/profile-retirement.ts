/**
 * Deletes a profile's folder in two phases. A rename moves it aside first, which can be undone until the very end, and
 * nothing outside the profile's own folder is ever touched.
 */
import { existsSync, lstatSync, readFileSync, readdirSync, renameSync, rmSync } from 'node:fs';
import { basename, dirname, join, relative, resolve } from 'node:path';
import { forgetFilesIn } from '../base/files.ts';
import { ACCOUNTS_DIR, profileDataRoot } from '../identities/index.ts';

const MAX_ENTRIES = 10_000;
const MAX_DEPTH = 32;
const MAX_BYTES = 2 * 1024 ** 3;
const MAX_SESSION_BYTES = 2 * 1024 ** 2;
const MAX_TABS = 2000;

export type ProfileRetirement = {
  root: string;
  /** Null when there was nothing to move. */
  stagedRoot: string | null;
  tabIds: string[];
  commit(): void;
  rollback(): void;
};

/**
 * Every check runs while the folder is still in place, so a refusal leaves the profile untouched.
 * After the rename, the caller must call commit to delete the staged folder or rollback to bring
 * it back.
 */
export function stageProfileRetirement(userData: string, profileId: string, nonce: string): ProfileRetirement {
  const owner = resolve(userData, ACCOUNTS_DIR);
  const root = resolve(profileDataRoot(userData, profileId));
  const inside = relative(owner, root);
  // The root must be a direct child of the owner folder. A root at owner/a/b gives "a/b" against
  // the basename "b" and is refused; the owner folder itself gives an empty string.
  if (!inside || inside !== basename(root) || dirname(root) !== owner) {
    throw new Error('Profile data root escaped its owner directory.');
  }
  if (!exists(root)) return { root, stagedRoot: null, tabIds: [], commit() {}, rollback() {} };
  auditProfileRoot(root);
  // The session file is read through the original path, so this has to come before the rename.
  const tabIds = tabIdsFromSession(root);
  // A nonce such as "a/b.c" becomes "abc", so it cannot add a path separator to the staged name.
  const suffix = nonce.replace(/[^A-Za-z0-9_-]/g, '').slice(0, 64);
  if (!suffix) throw new Error('Profile retirement nonce is invalid.');
  const stagedRoot = join(owner, `.retiring-${profileId}-${suffix}`);
  if (exists(stagedRoot)) throw new Error('A previous profile retirement is still pending.');
  renameSync(root, stagedRoot);
  forgetFilesIn(root);

  const rollback = () => {
    // Makes a second rollback, or one after a successful commit, do nothing.
    if (!exists(stagedRoot)) return;
    if (exists(root)) throw new Error('Cannot restore profile data because its root reappeared.');
    renameSync(stagedRoot, root);
  };
  const commit = () => {
    try {
      rmSync(stagedRoot, { recursive: true });
    } catch (error) {
      try {
        rollback();
      } catch (second) {
        throw new Error(`Profile cleanup failed and rollback also failed: ${textOf(second)}`, { cause: error });
      }
      // A successful rollback does not hide the failed deletion: the caller still gets the first
      // error.
      throw error;
    }
  };
  return { root, stagedRoot, tabIds, commit, rollback };
}

/** Runs at startup. Folders that a crash left staged belong to accounts that still exist. */
export function restoreCutOffRetirements(userData: string): void {
  const owner = join(userData, ACCOUNTS_DIR);
  for (const name of existsSync(owner) ? readdirSync(owner) : []) {
    // The suffix must be exactly 36 characters of 0-9, a-f and dashes, the shape of a lowercase
    // UUID. ".retiring-my-work-" plus such a suffix gives the id "my-work"; other names give no id
    // and are skipped.
    const [, id] = /^\.retiring-(.+)-[0-9a-f-]{36}$/.exec(name) ?? [];
    // If the profile's root exists again, it is kept and the staged folder stays where it is.
    if (id && !exists(join(owner, id))) renameSync(join(owner, name), join(owner, id));
  }
}

/** Throws unless the folder is safe to remove. Links are counted, never followed. */
export function auditProfileRoot(root: string): void {
  if (!lstatSync(root).isDirectory()) throw new Error('Profile data root is not a safe directory.');
  const folders = [{ path: root, depth: 0 }];
  let entries = 0;
  let bytes = 0;
  for (let folder = folders.pop(); folder; folder = folders.pop()) {
    // The root has depth 0, so a folder at depth 32 is still listed and one at depth 33 throws.
    if (folder.depth > MAX_DEPTH) throw new Error('Profile data is nested too deeply to remove safely.');
    for (const entry of readdirSync(folder.path, { withFileTypes: true })) {
      // Folders and links count as entries too; the 10001st throws.
      if (++entries > MAX_ENTRIES) throw new Error('Profile data has too many files to remove safely.');
      const path = join(folder.path, entry.name);
      if (entry.isSymbolicLink()) continue;
      if (entry.isDirectory()) folders.push({ path, depth: folder.depth + 1 });
      else if (!entry.isFile()) throw new Error('Profile data contains an unsupported file type.');
      else bytes += lstatSync(path).size;
      if (bytes > MAX_BYTES) throw new Error('Profile data is too large to remove automatically.');
    }
  }
}

/**
 * A missing, empty, oversized, linked or malformed session file gives an empty list instead of
 * stopping the retirement.
 */
export function tabIdsFromSession(root: string): string[] {
  try {
    const path = join(root, 'chrome-session.json');
    const stat = lstatSync(path);
    if (!stat.isFile() || stat.size < 1 || stat.size > MAX_SESSION_BYTES) return [];
    const tabs = JSON.parse(readFileSync(path, 'utf8'))?.tabs;
    if (!Array.isArray(tabs)) return [];
    // The cut comes before the filter, so invalid tabs also use up places among the 2000.
    const ids = tabs.slice(0, MAX_TABS).map((tab) => tab?.id);
    // The ids "a", 7, "", "a", "b" become ["a", "b"]: the Set drops duplicates and keeps the order
    // of first appearance.
    return [...new Set(ids.filter((id) => typeof id === 'string' && id.length >= 1 && id.length <= 200))];
  } catch {
    return [];
  }
}

/** Dangling links count as existing. */
const exists = (path: string) => existsSync(path) || lstatSync(path, { throwIfNoEntry: false }) !== undefined;
const textOf = (error: unknown) => (error instanceof Error ? error.message : String(error));
