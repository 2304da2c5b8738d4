/**
 * Our own addresses, "quib-ext://…" and local files, as the engine knows them. It accepts no new schemes and refuses files in tabs. So
 * both use https names that no server has, and the main process answers them itself.
 */
const EXTENSIONS = '.quib-ext.invalid';
const FILE_SITES = '.quib-file.invalid';
const FILES = `local${FILE_SITES}`;

export function toEngineAddress(address: string): string {
  if (/^quib-ext:\/\//i.test(address)) {
    const [, name = '', rest = ''] = /^quib-ext:\/\/([^/?#]*)(.*)$/is.exec(address) ?? [];
    return `https://${name}${EXTENSIONS}${rest || '/'}`;
  }
  return /^file:\/\/\//i.test(address) ? `https://${FILES}${address.slice('file://'.length)}` : address;
}

/** Gives a file's page a site of its own, so that it shares its origin with no other file. */
export const toOwnSite = (file: string, site: string): string =>
  toEngineAddress(file).replace(FILES, `${site}${FILE_SITES}`);

/** Matches the sites of all files. */
export const ALL_FILES = `https://*${FILE_SITES}/*`;

/** Whether an address reported by the engine is an extension's own page. */
export const isOfExtension = (address: string): boolean => URL.parse(address)?.hostname.endsWith(EXTENSIONS) === true;

/**
 * Where a page's new window may go. Sites can't open our own addresses: a page of ours can only open those next to it, returned in their
 * public form, and an extension its whole folder. Null for any other of our addresses.
 */
export function reachedFrom(page: string, address: string): string | null {
  const url = fromEngineAddress(address);
  const isOurs = /^(file|quib-ext):/i.test(url) || /\.invalid\.?$/.test(URL.parse(url)?.hostname ?? '');
  if (!isOurs) return address;
  const reach = /^quib-ext:/.test(page) ? '/' : '.';
  return /^(file|quib-ext):/.test(page) && url.startsWith(new URL(reach, page).href) ? url : null;
}

/** Also without a name and a password, which belong into no list, and could pass for the site: "https://bank.test@evil.test". */
export function fromEngineAddress(address: string): string {
  const named = /^https?:\/\/[^/?#]*@/i.test(address) ? URL.parse(address) : null;
  if (named) return Object.assign(named, { username: '', password: '' }).href;
  if (!address.startsWith('https://') || !address.includes('.invalid')) return address;
  const { host, pathname, search, hash } = new URL(address);
  if (host.endsWith(FILE_SITES)) return `file://${pathname}${search}${hash}`;
  return host.endsWith(EXTENSIONS)
    ? `quib-ext://${host.slice(0, -EXTENSIONS.length)}${pathname}${search}${hash}`
    : address;
}
