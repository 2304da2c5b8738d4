/** What the passwords panel does with the current page. Passwords go directly between page and vault, never through the panel. */
import {
  canonicalHttpsOrigin,
  generateStrongPassword,
  note,
  askUser,
  type VaultAccess,
  withVault,
} from '../passwords/index.ts';
import type { Routes } from '../shell/index.ts';
import { besidePage, inPage, type LoginPage, loginPage, NAVIGATED, UNAUTHORIZED } from './page.ts';

const NOTICE = 'password-page-action';

export const pageRoutes: Routes = {
  'vantle:passwords:capture': withVault(async (access, { webContentsId }) => {
    const page = loginPage(access, webContentsId);
    if (!page) return UNAUTHORIZED;
    const { origin } = page;
    using beside = besidePage(page);
    const question = {
      title: 'Save login from this page?',
      message: `Read and securely save the login currently entered on ${origin}?`,
      detail: 'Only the selected top-level page will be read. The password will not pass through the browser sidebar.',
      button: 'Save login',
    };
    const refused = await askUser(access, question, beside);
    if (refused) return refused;
    const read = await inPage(access, page, { do: 'read' }, { patient: true });
    if (!('found' in read)) return read;
    if (!read.found) {
      note(
        access,
        NOTICE,
        'Login was not saved',
        'No eligible login form was found in the selected page or its same-origin frames.',
      );
      return { ok: false, error: 'no-login-form' };
    }
    return reported(access, ['Login was not saved', 'Password storage rejected the page data.'], () => {
      const credential = access.vault.save({ origin, ...read.found });
      note(access, NOTICE, 'Login saved', `Saved a login for ${origin}.`);
      return { ok: true, credential };
    });
  }),

  'vantle:passwords:autofill': withVault(async (access, { webContentsId, id, origin: wanted }) => {
    const { vault } = access;
    const page = loginPage(access, webContentsId);
    if (!page) return UNAUTHORIZED;
    const { origin } = page;
    if (canonicalHttpsOrigin(wanted) !== origin) return { ok: false, error: 'origin-mismatch' };
    const find = () => vault.list().find((login) => login.id === id && login.origin === origin);
    const login = find();
    if (!login) return { ok: false, error: 'not-found' };
    using beside = besidePage(page);
    const question = {
      title: 'Fill saved login?',
      message: `Fill the saved login on ${origin}?`,
      detail: login.username ? `Username: ${login.username}` : 'The saved password will be shared with this page.',
      button: 'Fill login',
    };
    const refused = await askUser(access, question, beside);
    if (refused) return refused;
    if (find()?.updatedAt !== login.updatedAt) return NAVIGATED;
    const password = vault.secret(login.id, origin);
    if (password === null) return { ok: false, error: 'not-found' };
    const { username } = login;
    const filled = await inPage(access, page, { do: 'fill', username, password }, { patient: true });
    if (!('found' in filled)) return filled;
    if (!filled.found) {
      note(
        access,
        NOTICE,
        'Login was not filled',
        'No eligible login form was found in the selected page or its same-origin frames.',
      );
      return { ok: false, error: 'no-login-form' };
    }
    note(access, NOTICE, 'Login filled', `Filled the login on ${origin}.`);
    return { ok: true, ...filled.found };
  }),

  'vantle:passwords:generate-for-page': withVault(async (access, { webContentsId }) => {
    const page = loginPage(access, webContentsId);
    return page ? generate(access, page, { focused: false }) : UNAUTHORIZED;
  }),
};

/** Saved before it is filled in; otherwise, the password could be lost with the page. */
export async function generate(access: VaultAccess, page: LoginPage, { focused }: { focused: boolean }) {
  const { origin } = page;
  const refused = await askUser(access, {
    title: 'Generate and save a password?',
    message: `Generate, securely save, and fill a new password on ${origin}?`,
    detail: 'The password is encrypted in the vault before it is shared with the selected top-level page.',
    button: 'Generate, save & fill',
  });
  if (refused) return refused;
  const target = await inPage(access, page, { do: 'find-new', focused });
  if (!('found' in target)) return target;
  if (!target.found) return focused ? NAVIGATED : ({ ok: false, error: 'no-password-form' } as const);
  const where = focused ? 'field' : 'page';
  return await reported(
    access,
    ['Password was not generated', `The selected ${where} or encrypted vault rejected the request.`],
    async () => {
      const password = generateStrongPassword(access.policies.get());
      const credential = access.vault.save({ origin, password, ...target.found });
      const filled = await inPage(access, page, { do: 'fill-new', focused, password });
      if (!('found' in filled) || !filled.found) {
        const text = `The ${where} was not filled, but the login for ${origin} is safe in Passwords.`;
        note(access, NOTICE, 'Generated password saved', text);
        return { ok: false, error: 'not-filled', saved: true, credential } as const;
      }
      note(access, NOTICE, 'Password generated', `Saved and filled a new password on ${origin}.`);
      return { ok: true, saved: true, credential, ...filled.found } as const;
    },
  );
}

/** Reports a failure in a notification, where the user is looking. The panel gets the reason too. */
async function reported<Answer>(
  access: VaultAccess,
  [title, text]: [string, string],
  work: () => Answer | Promise<Answer>,
): Promise<Answer> {
  try {
    return await work();
  } catch (error) {
    note(access, NOTICE, title, text);
    throw error;
  }
}
