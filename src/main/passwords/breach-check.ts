/** The breach check of one vault: only after the user agreed, within a time limit, and one at a time for each window. */
import type { BreachErrorCode, PasswordBreachSummary } from '../../shared/bridge/passwords.ts';
import { perShell, type ShellWindowContext } from '../shell/index.ts';
import { CANCELLED, note, plural, type Refusal, askUser, UNAUTHORIZED, type VaultAccess } from './access.ts';
import { BREACH_MAX_CREDENTIALS, breachProvider, checkBreaches } from './breach-range.ts';
import { wipe } from './credential.ts';

const LIMIT_MS = 20_000;
const MOST = 4;

const running = perShell(() => new Map<ShellWindowContext, AbortController>());

export function cancelCheck(context: ShellWindowContext): boolean {
  const check = running.of(context.shell).get(context);
  check?.abort();
  return check !== undefined;
}

export async function checkVault(
  access: VaultAccess,
): Promise<({ ok: true } & PasswordBreachSummary) | Refusal<BreachErrorCode | 'busy' | 'cancelled'>> {
  const { context, vault } = access;
  const { settings, development, env } = context.shell;
  const checks = running.of(context.shell);
  if (checks.has(context) || checks.size >= MOST) return { ok: false, error: 'busy' };
  if (!settings.breachRangeUrl) return { ok: false, error: 'provider-unconfigured' };
  const lookup = breachProvider(settings.breachRangeUrl, {
    loopback: development && env.QUIB_PASSWORD_BREACH_TEST_FIXTURE === '1',
  });
  if (!lookup) return { ok: false, error: 'provider-invalid' };

  const logins = vault.snapshot();
  const check = new AbortController();
  checks.set(context, check);
  let limit: AbortSignal | undefined;
  try {
    const refused = await askUser(access, {
      title: 'Check saved passwords for breaches?',
      message: `Privately check up to ${plural(Math.min(logins.length, BREACH_MAX_CREDENTIALS))}?`,
      detail:
        'Vantle hashes passwords locally and sends only anonymous 5-character hash prefixes to your configured provider. Usernames, sites, passwords, and complete hashes never leave this device.',
      button: 'Check passwords',
    });
    if (refused) return refused;
    limit = AbortSignal.timeout(LIMIT_MS);
    const found = await checkBreaches(logins, lookup, AbortSignal.any([check.signal, limit]));
    if (!access.holds()) return UNAUTHORIZED;
    const { compromised, safe } = found;
    note(access, TOAST, 'Password check complete', `${compromised} compromised · ${safe} not found`);
    return { ok: true, ...found };
  } catch {
    if (check.signal.aborted) return CANCELLED;
    const late = limit?.aborted === true;
    const reason = late
      ? 'The configured provider did not respond in time.'
      : 'The configured provider could not complete the anonymous check.';
    if (access.holds()) note(access, TOAST, 'Password check unavailable', reason);
    return { ok: false, error: late ? 'timeout' : 'provider-failed' };
  } finally {
    check.abort(); // one failed lookup aborts the others
    checks.delete(context);
    wipe(logins);
  }
}

const TOAST = 'password-breach-check';
