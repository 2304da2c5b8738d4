/**
 * Saved logins: an encrypted vault for each account, and what the passwords panel does with it. Logins in pages are handled by
 * `autofill`.
 */
import type { CredentialMetadata } from '../../shared/bridge/passwords.ts';
import type { Capability } from '../shell/index.ts';
import { type Refusal, askUser, askOwner, type VaultAccess, withVault } from './access.ts';
import { canonicalHttpsOrigin } from './credential.ts';
import { cancelCheck, checkVault } from './breach-check.ts';
import { dropTransfers, transferRoutes } from './transfer.ts';
import { generateStrongPassword } from './generator.ts';

export { failure, note, type Refusal, askUser, type VaultAccess, vaultAccess, withVault } from './access.ts';
export {
  canonicalHttpsOrigin,
  PASSWORD_LIMIT,
  type StoredCredential,
  TITLE_LIMIT,
  USERNAME_LIMIT,
  wipe,
} from './credential.ts';
export { generateStrongPassword } from './generator.ts';

export const passwords: Capability = {
  name: 'passwords',
  routes: {
    'vantle:passwords:list': withVault(({ vault }, { query, ids, limit = Infinity, site }) => {
      const found = search(vault.list(), query, ids);
      // The list is extended as far as needed to include the first login of `site`. With a limit
      // of 20 and that login at index 34, 35 are returned. Without a match `findIndex` gives -1,
      // the sum is 0, and the limit alone decides. `total` still counts what was found before the
      // cut.
      const count = Math.max(Number(limit), 1 + found.findIndex(({ origin }) => origin === site));
      return { ok: true, credentials: found.slice(0, count), total: found.length };
    }),
    'vantle:passwords:generation-policy': withVault(({ policies }) => ({ ok: true, policy: policies.get() })),
    'vantle:passwords:set-generation-policy': withVault(({ policies }, _, policy) => ({
      ok: true,
      policy: policies.set(policy),
    })),
    'vantle:passwords:save': withVault(({ vault }, login) => ({ ok: true, credential: vault.save(login) })),
    'vantle:passwords:generate': withVault(({ vault, policies }, { origin, username = '', title = '' }) => {
      // The password is made and stored in one step. The reply carries what `save` returns, which
      // is the login without its password.
      const password = generateStrongPassword(policies.get());
      return { ok: true, credential: vault.save({ origin, username, title, password }) };
    }),
    'vantle:passwords:delete': withVault(({ vault }, _, id) => ({ ok: true, deleted: vault.delete(id) })),
    'vantle:passwords:reveal': withVault(reveal),
    'vantle:passwords:start-over': withVault(async (access) => {
      const refused = await askUser(access, {
        title: 'Start a new password vault?',
        message: 'Start over without the logins that can’t be read?',
        detail: 'The unreadable file is kept next to the new one. “damaged” and the time are added to its name.',
        button: 'Start a new vault',
      });
      if (refused) return refused;
      // Reached only after the user has agreed, since any refusal has already returned.
      access.vault.startOver();
      return { ok: true };
    }),
    ...transferRoutes,
    'vantle:passwords:breach-check': withVault(checkVault),
    'vantle:passwords:breach-cancel': withVault(({ context }) => ({ ok: true, cancelled: cancelCheck(context) })),
  },
  // Held imports and undo data contain passwords, so they are wiped when the window closes instead
  // of waiting for their timer. A running check is cancelled as well.
  windowClosed(context) {
    dropTransfers(context);
    cancelCheck(context);
  },
};

/** Logins that contain every word of the query. If `ids` are given, only those are searched. */
function search(logins: readonly CredentialMetadata[], query: unknown, ids: unknown): readonly CredentialMetadata[] {
  // An empty or blank query leaves no words, and one that isn't a string is treated the same way.
  const words = typeof query === 'string' ? query.toLowerCase().split(/\s+/).filter(Boolean) : [];
  // An empty list of IDs is still a filter and matches nothing, whereas a missing one lets all
  // logins through.
  const wanted = Array.isArray(ids) ? new Set(ids) : null;
  if (words.length === 0 && !wanted) return logins;
  return logins.filter(({ id, origin, username, title }) => {
    // The scheme is cut off, or a search for “https” would match every login. Words never contain
    // white space, so the line breaks keep a word from matching across two fields.
    const text = `${origin.slice('https://'.length)}\n${username}\n${title}`.toLowerCase();
    // The words may match in different fields: “ann site” finds the username ann at site.example.
    return (!wanted || wanted.has(id)) && words.every((word) => text.includes(word));
  });
}

/** Returns a password, which the panel shows for a while. Refuses if the login changed while the user was reading the prompt. */
async function reveal(
  access: VaultAccess,
  sent: { id?: unknown; origin?: unknown },
): Promise<{ ok: true; password: string } | Refusal<'not-found' | 'cancelled'>> {
  const { vault } = access;
  const origin = canonicalHttpsOrigin(sent.origin);
  // Looked up by both ID and origin, and kept as a function because it runs again after the
  // prompt.
  const find = () => vault.list().find((login) => login.id === sent.id && login.origin === origin);
  const login = find();
  if (!login) return NOT_FOUND;
  const refused = await askOwner(access, {
    title: 'Reveal saved password?',
    message: `Reveal the password saved for ${origin}?`,
    detail: login.username ? `Username: ${login.username}` : 'This will display the password in the browser UI.',
    button: 'Reveal',
  });
  if (refused) return refused;
  // The prompt can stay open while another request edits or deletes the login. An edit gives a
  // different `updatedAt` and a deletion gives undefined, so in both cases no password is read.
  const password = find()?.updatedAt === login.updatedAt ? vault.secret(login.id, origin) : null;
  return password === null ? NOT_FOUND : { ok: true, password };
}

const NOT_FOUND = { ok: false, error: 'not-found' } as const;
