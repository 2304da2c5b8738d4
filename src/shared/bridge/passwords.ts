/** Saved logins. A password reaches the chrome page only when the user asked to see it. */
import type { PasswordSuggestion } from '../records.ts';
import { accountWindows, event, request } from './declared.ts';

/** A saved login without its password. */
export type CredentialMetadata = {
  id: string;
  /** Always https, as "https://site.example". */
  origin: string;
  username: string;
  title: string;
  createdAt: number;
  updatedAt: number;
};

export const GENERATED_LENGTH = { min: 16, max: 64, usual: 20 } as const;
/** Lowercase letters are always included. */
export type PasswordGenerationPolicy = { length: number; uppercase: boolean; numbers: boolean; symbols: boolean };

/** The vault's own errors: no keyring, an unreadable file, no room left, or an invalid field. */
export type VaultErrorCode = 'unavailable' | 'corrupt' | 'full' | 'invalid';
/** The window has no vault, or closed before the request finished. */
type Common = VaultErrorCode | 'unauthorized';
type Failed<Code extends string = never> = { ok: false; error: Common | Code };
type PageError = 'cancelled' | 'navigation-changed';

export type PortableErrorCode =
  'invalid-passphrase' | 'invalid-format' | 'too-large' | 'unsupported' | 'decrypt-failed';
export type CsvErrorCode =
  'too-large' | 'encrypted-store' | 'binary' | 'unsupported' | 'too-many-rows' | 'no-valid-rows';
export type BreachErrorCode = 'provider-unconfigured' | 'provider-invalid' | 'provider-failed' | 'timeout';

/** What an import would do, or has done. */
export type ImportCounts = { add: number; update: number; duplicate: number; rejected: number };
export type ImportedCounts = { added: number; updated: number; duplicates: number; rejected: number };
export type PasswordImportPreview = { ok: true; previewId: string; total: number } & ImportCounts;
export type PasswordImportResult = { ok: true; rollbackId: string } & ImportedCounts;
type CommitError = 'expired' | 'cancelled' | 'vault-changed';

export type PasswordBreachFinding = { id: string; compromised: boolean; reused: boolean };
export type PasswordBreachSummary = {
  checked: number;
  compromised: number;
  safe: number;
  reused: number;
  /** There are more passwords than one check covers. */
  truncated: boolean;
  findings: PasswordBreachFinding[];
};

type Saved = { ok: true; credential: CredentialMetadata };
type Generated =
  | (Saved & { saved: true; fieldsFilled: number })
  | { ok: false; error: 'not-filled'; saved: true; credential: CredentialMetadata }
  | Failed<PageError | 'no-password-form'>;

/** Private windows have no saved passwords, neither on disk nor in memory. */
const UNAUTHORIZED = { ok: false, error: 'unauthorized' } as const;
const here = { from: accountWindows, refused: UNAUTHORIZED } as const;

export const passwordsBridge = {
  routes: {
    /**
     * All logins, or the first matches; `total` is the number of matches. The first login for `site` is always included, along with all
     * before it.
     */
    'vantle:passwords:list':
      request<
        (part?: {
          query?: string;
          ids?: string[];
          limit?: number;
          site?: string | undefined;
        }) => { ok: true; credentials: readonly CredentialMetadata[]; total: number } | Failed
      >(here),
    'vantle:passwords:generation-policy': request<() => { ok: true; policy: PasswordGenerationPolicy } | Failed>(here),
    'vantle:passwords:set-generation-policy':
      request<(policy: PasswordGenerationPolicy) => { ok: true; policy: PasswordGenerationPolicy } | Failed>(here),
    /** With an id, changes that login, which keeps its password if none is sent. Without one, always adds a new login. */
    'vantle:passwords:save':
      request<
        (login: { id?: string; origin: string; username: string; password: string; title?: string }) => Saved | Failed
      >(here),
    'vantle:passwords:generate':
      request<(login: { origin: string; username?: string; title?: string }) => Saved | Failed>(here),
    'vantle:passwords:delete': request<(id: string) => { ok: true; deleted: boolean } | Failed>(here),
    'vantle:passwords:reveal':
      request<
        (login: { id: string; origin: string }) => { ok: true; password: string } | Failed<'not-found' | 'cancelled'>
      >(here),
    'vantle:passwords:capture':
      request<(page: { webContentsId: number }) => Saved | Failed<PageError | 'no-login-form'>>(here),
    'vantle:passwords:generate-for-page': request<(page: { webContentsId: number }) => Generated>(here),
    'vantle:passwords:generate-from-suggestion': request<(suggestion: PasswordSuggestion) => Generated>(here),
    'vantle:passwords:autofill':
      request<
        (login: {
          webContentsId: number;
          id: string;
          origin: string;
        }) =>
          | { ok: true; usernameFilled: boolean }
          | Failed<PageError | 'origin-mismatch' | 'not-found' | 'no-login-form'>
      >(here),
    'vantle:passwords:export':
      request<
        (secret: { passphrase: string }) => { ok: true; exported: number } | Failed<PortableErrorCode | 'cancelled'>
      >(here),
    'vantle:passwords:import-preview':
      request<(secret: { passphrase: string }) => PasswordImportPreview | Failed<PortableErrorCode | 'cancelled'>>(
        here,
      ),
    'vantle:passwords:import-commit':
      request<(preview: { previewId: string }) => PasswordImportResult | Failed<CommitError>>(here),
    'vantle:passwords:import-undo':
      request<(rollback: { rollbackId: string }) => { ok: true } | Failed<'expired' | 'vault-changed'>>(here),
    'vantle:passwords:chromium-import-preview':
      request<
        () =>
          | (PasswordImportPreview & {
              source: string;
              categories: { id: 'passwords'; label: string; count: number }[];
            })
          | Failed<CsvErrorCode | 'cancelled'>
      >(here),
    'vantle:passwords:chromium-import-commit':
      request<
        (preview: {
          previewId: string;
          categories: 'passwords'[];
        }) => PasswordImportResult | Failed<CommitError | 'category-required' | 'no-changes'>
      >(here),
    'vantle:passwords:breach-check':
      request<() => ({ ok: true } & PasswordBreachSummary) | Failed<BreachErrorCode | 'busy' | 'cancelled'>>(here),
    'vantle:passwords:breach-cancel': request<() => { ok: true; cancelled: boolean } | Failed>(here),
    /** Sets an unreadable vault aside and starts an empty one. */
    'vantle:passwords:start-over': request<() => { ok: true } | Failed<'cancelled'>>(here),
  },
  events: {
    /** Sent to all windows of the account. */
    'vantle:passwords-changed': event<[]>('nothing'),
  },
};
