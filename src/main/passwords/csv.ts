/** The logins in the CSV file that other browsers export. */
import type { CsvErrorCode } from '../../shared/bridge/passwords.ts';
import { canonicalHttpsOrigin, isStoredCredential, PASSWORD_VAULT_LIMIT, type StoredCredential } from './credential.ts';

export const CSV_MAX_BYTES = 4 * 1024 * 1024;
const MAX_ROWS = PASSWORD_VAULT_LIMIT;

export type CsvLogins = { source: string; credentials: StoredCredential[]; total: number; rejected: number };

/** An invalid login doesn't affect the others: it is counted as rejected. */
export function readCsvLogins(file: Buffer): CsvLogins | CsvErrorCode {
  if (file.length > CSV_MAX_BYTES) return 'too-large';
  if (/^(SQLite format 3|bplist)/.test(file.toString('latin1', 0, 32))) return 'encrypted-store';
  const text = textOf(file);
  if (text === null) return 'binary';
  const [header, ...rows] = rowsOf(text);
  const columns = header?.map((name) => name.trim().toLowerCase()) ?? [];
  const places = [['url'], ['username'], ['password'], ['name', 'title']].map((names) =>
    columns.findIndex((column) => names.includes(column)),
  );
  const [url = -1, username = -1, password = -1, title = -1] = places;
  if (Math.min(url, username, password) < 0 || new Set(columns).size < columns.length) return 'unsupported';
  if (rows.length > MAX_ROWS) return 'too-many-rows';

  const filled = rows.filter((row) => row?.length !== 1 || row[0]);
  const credentials = filled.flatMap((row, index) => {
    if (row?.length !== columns.length) return [];
    const login = loginFrom(index, row[url], row[username], row[password], row[title]);
    return login ? [login] : [];
  });
  if (credentials.length === 0) return 'no-valid-rows';
  return {
    source: sourceOf(columns),
    credentials,
    total: filled.length,
    rejected: filled.length - credentials.length,
  };
}

/** The id and times are placeholders: the vault assigns its own on import. */
function loginFrom(index: number, url = '', username = '', password = '', title = ''): StoredCredential | null {
  const clean = (text: string) => text.replace(/\p{Cc}/gu, '').trim();
  const origin = originOf(url);
  const login = { id: `csv-${index + 1}`, origin, username: clean(username), password, title: clean(title) };
  const credential = { ...login, createdAt: 0, updatedAt: 0 };
  return isStoredCredential(credential) ? credential : null;
}

function originOf(url: string): string {
  try {
    return canonicalHttpsOrigin(url);
  } catch {
    return '';
  }
}

const sourceOf = (columns: string[]) =>
  columns.includes('httprealm') ? 'Firefox CSV' : columns.includes('otpauth') ? 'Safari CSV' : 'Chrome CSV';

function textOf(file: Buffer): string | null {
  if (file.includes(0)) return null;
  try {
    return new TextDecoder('utf-8', { fatal: true }).decode(file); // also strips a byte order mark
  } catch {
    return null;
  }
}

const PLAIN = /[^",\r\n]*/y;
const END = /,|\r\n?|\n|$/y;
const REST_OF_LINE = /[^\r\n]*(?:\r\n?|\n|$)/y;

/** Null for a malformed line. Stops one row past the limit, which is enough to tell. */
function rowsOf(text: string): (string[] | null)[] {
  const rows: (string[] | null)[] = [];
  let row: string[] = [];
  let at = 0;
  const take = (pattern: RegExp) => {
    pattern.lastIndex = at;
    const found = pattern.exec(text)?.[0] ?? null;
    at += found?.length ?? 0;
    return found;
  };
  while (at < text.length && rows.length <= MAX_ROWS + 1) {
    const start = at;
    const field = text[at] === '"' ? quoted(text, at) : null;
    if (field) at += field.length;
    row.push(field ? field.slice(1, -1).replaceAll('""', '"') : take(PLAIN)!);
    const end = take(END);
    if (end === ',' && at < text.length) continue;
    if (end === ',') row.push('');
    if (end === null) {
      at = start; // an unclosed quote has swallowed later lines
      take(REST_OF_LINE);
    }
    rows.push(end === null ? null : row);
    row = [];
  }
  return rows;
}

/** A quoted field, which may contain commas, line breaks, and doubled quotes. Null if it is never closed. */
function quoted(text: string, start: number): string | null {
  for (let quote = text.indexOf('"', start + 1); quote >= 0; quote = text.indexOf('"', quote + 2))
    if (text[quote + 1] !== '"') return text.slice(start, quote + 1);
  return null;
}
