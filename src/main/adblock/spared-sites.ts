/** Sites on which the user lets ads through. A private window begins with those of its account, and what it changes ends with it. */
import { join } from 'node:path';
import { getDomain } from 'tldts';
import { readJson, writeJsonAtomic } from '../base/files.ts';
import { perIdentity, type ShellWindowContext } from '../shell/index.ts';

const FILE = 'ads-allowed.json';

/** Whose sites to read: a window's context, or something that outlives it. */
export type Reader = Pick<ShellWindowContext, 'shell' | 'identity'>;

const spared = perIdentity(({ accountId }, shell) => ({
  sites: readJson(join(shell.dataRoot(accountId), FILE), readList) ?? [],
}));

/** The registered domain, or "" for a page without one. */
export function siteOf(address: string): string {
  const url = URL.parse(address);
  if (!url || !/^https?:$/.test(url.protocol)) return '';
  return getDomain(url.hostname, { allowPrivateDomains: true }) ?? url.hostname;
}

export const sparedSites = ({ shell, identity }: Reader): string[] => spared.of(shell, identity).sites;

export function spareSite({ shell, identity }: Reader, site: string, spare: boolean): void {
  const known = spared.of(shell, identity);
  known.sites = known.sites.filter((one) => one !== site);
  if (spare) known.sites.push(site);
  if (identity.root) writeJsonAtomic(join(identity.root, FILE), known.sites);
}

const readList = (value: unknown): string[] | null =>
  Array.isArray(value) ? value.filter((site): site is string => typeof site === 'string') : null;
