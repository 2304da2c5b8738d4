/** What a saved login must look like, wherever it comes from. Lengths count UTF-16 units. */
import type { CredentialMetadata, VaultErrorCode } from '../../shared/bridge/passwords.ts';

export type StoredCredential = CredentialMetadata & { password: string };

export const PASSWORD_VAULT_LIMIT = 5000;
export const USERNAME_LIMIT = 320;
export const PASSWORD_LIMIT = 4096;
export const TITLE_LIMIT = 200;
const ID_LIMIT = 200;
const ADDRESS_LIMIT = 2048;

export class VaultError extends Error {
  readonly code: VaultErrorCode;

  constructor(code: VaultErrorCode, message: string) {
    super(message);
    this.code = code;
  }
}

/** The text without control characters or surrounding whitespace. */
export function boundedText(value: unknown, limit: number, required = false): string {
  if (typeof value !== 'string') throw new VaultError('invalid', 'Expected text');
  const text = value.replace(/\p{Cc}/gu, '').trim();
  if (text.length > limit || (required && !text))
    throw new VaultError('invalid', 'Credential field is outside its allowed bounds');
  return text;
}

/** Never trimmed. */
export function boundedPassword(value: unknown): string {
  if (typeof value !== 'string' || !value || value.length > PASSWORD_LIMIT)
    throw new VaultError('invalid', 'Password is outside its allowed bounds');
  return value;
}

export const boundedId = (value: unknown): string => boundedText(value, ID_LIMIT, true);

/** The origin of any https address, as stored and compared for logins. */
export function canonicalHttpsOrigin(value: unknown): string {
  const url = URL.parse(boundedText(value, ADDRESS_LIMIT, true));
  if (!url) throw new VaultError('invalid', 'Credential origin must be a valid HTTPS URL');
  if (url.protocol !== 'https:' || url.username || url.password || !url.hostname)
    throw new VaultError('invalid', 'Credential origin must be a canonical HTTPS origin');
  return url.origin;
}

export function isStoredCredential(value: unknown): value is StoredCredential {
  const { id, origin, username, password, title, createdAt, updatedAt } = (value ?? {}) as Record<string, unknown>;
  try {
    return (
      boundedId(id) === id &&
      Number.isSafeInteger(createdAt) &&
      Number.isSafeInteger(updatedAt) &&
      (createdAt as number) >= 0 &&
      (updatedAt as number) >= (createdAt as number) &&
      canonicalHttpsOrigin(origin) === origin &&
      boundedText(username, USERNAME_LIMIT) === username &&
      boundedText(title, TITLE_LIMIT) === title &&
      boundedPassword(password) === password
    );
  } catch {
    return false;
  }
}

export const withoutPassword = ({ password: _, ...login }: StoredCredential): CredentialMetadata => login;

/** Clears passwords in copies that are no longer needed, so that memory doesn't contain them. */
export function wipe(logins: Iterable<{ password: string }>): void {
  for (const login of logins) login.password = '';
}
