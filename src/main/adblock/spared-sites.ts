/** Sites on which the user lets ads through. A private window begins with those of its account, and what it changes ends with it. */
import { join } from 'node:path';
import { getDomain } from 'tldts';
import { readJson, writeJsonAtomic } from '../base/files.ts';
import { perShell, type Shell, type ShellWindowContext } from '../shell/index.ts';

type Lists = Map<string, string[]>;
/** Whose sites they are: a window's context, or what outlives it. */
export type Reader = Pick<ShellWindowContext, 'shell' | 'localId' | 'privateState'>;

const listsOf = perShell<Lists>(() => new Map());

/** The registered domain, or "" for a page that is of no site. */
export function siteOf(address: string): string {
  const url = URL.parse(address);
  if (!url || !/^https?:$/.test(url.protocol)) return '';
  return getDomain(url.hostname, { allowPrivateDomains: true }) ?? url.hostname;
}

export function sparedSites(reader: Reader): string[] {
  const { shell, localId, privateState } = reader;
  const lists = listsOf.of(shell);
  const known = lists.get(keyOf(reader));
  if (known) return known;
  const list = readJson(fileOf(shell, privateState?.accountId ?? localId), readList) ?? [];
  lists.set(keyOf(reader), list);
  return list;
}

export function spareSite(reader: Reader, site: string, spare: boolean): void {
  const { shell, localId, privateState } = reader;
  const next = sparedSites(reader).filter((one) => one !== site);
  if (spare) next.push(site);
  listsOf.of(shell).set(keyOf(reader), next);
  if (!privateState) writeJsonAtomic(fileOf(shell, localId), next);
}

export const forgetSparedSites = (shell: Shell, key: string): void => void listsOf.of(shell).delete(key);

const keyOf = ({ localId, privateState }: Reader): string => (privateState ? `private ${privateState.id}` : localId);
const fileOf = (shell: Shell, localId: string): string => join(shell.dataRoot(localId), 'ads-allowed.json');
const readList = (value: unknown): string[] | null =>
  Array.isArray(value) ? value.filter((site): site is string => typeof site === 'string') : null;
