/**
 * Exports logins as an encrypted file, and imports them from such a file or from another browser. An import is counted first, and can be
 * undone.
 */
import { readFile, stat } from 'node:fs/promises';
import type { ImportCounts, PasswordImportPreview } from '../../shared/bridge/passwords.ts';
import { replaceFile } from '../base/files.ts';
import { perShell, type Routes, type ShellWindowContext } from '../shell/index.ts';
import { CANCELLED, note, plural, askUser, askOwner, UNAUTHORIZED, type VaultAccess, withVault } from './access.ts';
import { type StoredCredential, wipe } from './credential.ts';
import { CSV_MAX_BYTES, readCsvLogins } from './csv.ts';
import { Held } from './held.ts';
import { openPortable, PORTABLE_VAULT_MAX_BYTES, sealPortable } from './portable.ts';

/**
 * An import that has been counted and waits for the user's decision. It holds readable passwords,
 * so whoever takes it out of `held` must wipe them.
 */
type Review = {
  access: VaultAccess;
  credentials: StoredCredential[];
  counts: ImportCounts;
  /** The fingerprint of the vault for which the counts were computed. */
  fingerprint: string;
};
/**
 * The logins are those from before the import, but the fingerprint is that of the vault after it.
 * Undoing is possible only while the vault still has that fingerprint.
 */
type Undo = { access: VaultAccess; credentials: StoredCredential[]; fingerprint: string };

/**
 * Each kind has its own store, so a new CSV preview replaces the window's earlier CSV preview but
 * not its portable one, and an ID from one store isn't found in another.
 */
const held = perShell(() => ({ portable: new Held<Review>(), csv: new Held<Review>(), undo: new Held<Undo>() }));

const VAULT_FILES = [{ name: 'Quib encrypted password vault', extensions: ['quibvault'] }];
const fail = <Code extends string>(error: Code) => ({ ok: false, error }) as const;

export const transferRoutes: Routes = {
  'vantle:passwords:export': withVault(async (access, { passphrase }) => {
    // Taken before the prompt, so the number the user confirms is the number that gets written,
    // even if the vault changes meanwhile.
    const credentials = access.vault.snapshot();
    try {
      const refused = await askOwner(access, {
        title: 'Export encrypted password vault?',
        message: `Export ${plural(credentials.length)}?`,
        detail: 'The portable file is encrypted with your passphrase. Vantle cannot recover a forgotten passphrase.',
        button: 'Choose save location',
      });
      if (refused) return refused;
      const { win, shell } = access.context;
      const file = await shell.platform.dialogs.saveFile({
        title: 'Export encrypted password vault',
        name: 'quib-passwords.quibvault',
        filters: VAULT_FILES,
        parent: win,
      });
      if (!file) return CANCELLED;
      // The dialogs can stay open for long, so access is checked again before anything is written.
      if (!access.holds()) return UNAUTHORIZED;
      const sealed = await sealPortable(credentials, passphrase);
      // `sealPortable` returns either the file's content or an error code, and only the code is a
      // string.
      if (typeof sealed === 'string') return fail(sealed);
      await replaceFile(file, sealed, { secret: true });
      const exported = credentials.length;
      note(access, 'password-portable-export', 'Encrypted passwords exported', `${plural(exported)} exported.`);
      return { ok: true, exported };
    } finally {
      wipe(credentials);
    }
  }),

  'vantle:passwords:import-preview': withVault(async (access, { passphrase }) => {
    const file = await chosenFile(access, 'Import encrypted password vault', VAULT_FILES, PORTABLE_VAULT_MAX_BYTES);
    // Anything but a buffer is already the finished reply: cancelled, unauthorized or too large.
    if (!Buffer.isBuffer(file)) return file;
    const credentials = await openPortable(file, passphrase);
    if (typeof credentials === 'string') return fail(credentials);
    // The cast is not a check. The entries are only known to be objects here, and `previewImport`
    // counts the invalid ones as rejected.
    return review(access, 'portable', credentials as StoredCredential[], credentials.length);
  }),

  'vantle:passwords:chromium-import-preview': withVault(async (access) => {
    const types = [{ name: 'Password CSV', extensions: ['csv'] }];
    const file = await chosenFile(access, 'Import passwords exported from another browser', types, CSV_MAX_BYTES);
    if (!Buffer.isBuffer(file)) return file;
    const read = readCsvLogins(file);
    // Overwrites the readable passwords in the buffer before the result is examined, so this also
    // happens for a refused file.
    file.fill(0);
    if (typeof read === 'string') return fail(read);
    const { source, credentials, total, rejected } = read;
    // Rows that the CSV reader refused never reach the vault, so their number is passed along.
    // With 10 rows of which 2 are malformed, 8 logins are compared and the total stays 10.
    const answer = review(access, 'csv', credentials, total, rejected);
    return answer.ok
      ? { ...answer, source, categories: [{ id: 'passwords', label: 'Passwords', count: total }] }
      : answer;
  }),

  'vantle:passwords:import-commit': withVault(async (access, { previewId }) => {
    // Taken out before the prompt, so a second commit with the same ID gets “expired” even while
    // the first is still waiting for an answer.
    const reviewed = held.of(access.context.shell).portable.take(previewId, access);
    return reviewed ? commit(reviewed, PORTABLE) : fail('expired');
  }),

  'vantle:passwords:chromium-import-commit': withVault(async (access, { previewId, categories }) => {
    const { csv } = held.of(access.context.shell);
    // Only looked up, not taken, so that a request with the wrong categories can be repeated with
    // the same preview.
    const reviewed = csv.find(previewId, access);
    if (!reviewed) return fail('expired');
    // An array becomes its items joined by commas, so only a single “passwords” passes. An empty
    // array or a second category is refused.
    if (!Array.isArray(categories) || String(categories) !== 'passwords') return fail('category-required');
    if (reviewed.counts.add + reviewed.counts.update === 0) {
      csv.drop(previewId);
      return fail('no-changes');
    }
    // Nothing is awaited after `find`, so neither the timer nor another request can have removed
    // the review.
    return commit(csv.take(previewId, access)!, CSV);
  }),

  'vantle:passwords:import-undo': withVault((access, { rollbackId }) => {
    const { undo } = held.of(access.context.shell);
    const before = undo.find(rollbackId, access);
    if (!before) return fail('expired');
    // After any later change, restoring would overwrite that change with the older state.
    if (access.vault.fingerprint() !== before.fingerprint) return fail('vault-changed');
    access.vault.restore(before.credentials);
    // Dropped only after the restore, so that the undo is still available if restoring throws.
    // Dropping also wipes the old passwords.
    undo.drop(rollbackId);
    note(access, 'password-import', 'Password import undone', 'The previous identity-local vault state was restored.');
    return { ok: true };
  }),
};

export function dropTransfers(context: ShellWindowContext): void {
  for (const kind of Object.values(held.of(context.shell))) kind.dropOf(context);
}

async function chosenFile(
  access: VaultAccess,
  title: string,
  filters: { name: string; extensions: string[] }[],
  maxBytes: number,
) {
  const { win, shell } = access.context;
  const path = await shell.platform.dialogs.openFile({ title, filters, parent: win });
  if (!path) return CANCELLED;
  if (!access.holds()) return UNAUTHORIZED;
  // The size is checked before reading, so a huge file is never loaded into memory. A folder gets
  // the same error.
  const found = await stat(path);
  return found.isFile() && found.size <= maxBytes ? readFile(path) : fail('too-large');
}

/** Compares an import with the vault. Only counts leave this process. */
function review(
  access: VaultAccess,
  kind: 'portable' | 'csv',
  credentials: StoredCredential[],
  total: number,
  alreadyRejected = 0,
): PasswordImportPreview | typeof UNAUTHORIZED {
  // Also records who owns the logins: as long as it is null, this function must wipe them. Once
  // `keep` has returned an ID, the store does.
  let previewId: string | null = null;
  try {
    if (!access.holds()) return UNAUTHORIZED;
    const counts = access.vault.previewImport(credentials);
    counts.rejected += alreadyRejected;
    // Read without an await after the counts, so both describe the same state of the vault.
    const fingerprint = access.vault.fingerprint();
    previewId = held.of(access.context.shell)[kind].keep({ access, credentials, counts, fingerprint });
    return { ok: true, previewId, total, ...counts };
  } finally {
    if (!previewId) wipe(credentials);
  }
}

const PORTABLE = {
  title: 'Import encrypted passwords?',
  detail:
    'Matching HTTPS origin and username entries are updated deterministically. You can undo immediately unless the vault changes again.',
  done: 'Encrypted passwords imported',
  outcome: 'The reviewed passwords were restored in this browser identity.',
};
const CSV = {
  title: 'Import passwords from another browser?',
  detail:
    'They are kept encrypted on this computer. Logins that you already have here get the password from the file. You can undo all of this until your saved passwords change again.',
  done: 'Passwords imported',
  outcome: 'Now delete the file: anyone who finds it can read them.',
};

/** A review can be used only once, whatever the outcome. */
async function commit({ access, credentials, counts, fingerprint }: Review, words: typeof CSV) {
  const { vault, context } = access;
  // Stays empty until the snapshot is taken, so the cleanup below also works after an early
  // return.
  let before: StoredCredential[] = [];
  let rollbackId: string | null = null;
  try {
    const { add, update, rejected } = counts;
    const message = `Add ${add} and update ${plural(update, 'saved password', add + update)}?`;
    const refused = await askUser(access, {
      title: words.title,
      message,
      detail: words.detail,
      button: 'Import passwords',
    });
    if (refused) return refused;
    // The vault may have changed during the prompt, and then the counts the user agreed to are no
    // longer right. From here to the end nothing is awaited, so no other request can come between
    // check, snapshot and import.
    if (vault.fingerprint() !== fingerprint) return fail('vault-changed');
    before = vault.snapshot();
    const imported = vault.import(credentials);
    // The fingerprint is read again because the import changed the vault. `keep` replaces the
    // window's earlier undo, so only its latest import can be undone.
    rollbackId = held.of(context.shell).undo.keep({ access, credentials: before, fingerprint: vault.fingerprint() });
    note(access, 'password-import', words.done, words.outcome);
    // `rejected` comes last to override the count from `import`, which doesn't include rows that
    // the CSV reader refused.
    return { ok: true, rollbackId, ...imported, rejected } as const;
  } finally {
    wipe(credentials);
    // Once the undo is held, these logins belong to it and must survive. The imported ones are
    // wiped in any case.
    if (!rollbackId) wipe(before);
  }
}
