/**
 * Tabs that were opened by a link on their own site. Some servers give their files only to requests that say so, which the engine leaves
 * out when a tab opens by itself, also after the tab slept or the browser restarted.
 */
import { pageStorage, readJson, writeJson } from './storage.ts';
import { numberOf } from './tab-places.ts';

const KEY = 'own-links';
const MOST = 300;

/** By tab, the address as a number. */
type Links = Record<string, number>;

const isLinks = (value: unknown): value is Links =>
  typeof value === 'object' && value !== null && Object.values(value).every(Number.isInteger);
const read = (): Links => readJson(pageStorage(), KEY, isLinks) ?? {};

export const isOwnLink = (tabId: string, url: string): boolean => read()[tabId] === numberOf(url);

export const noteOwnLink = (tabId: string, url: string): void =>
  writeJson(pageStorage(), KEY, Object.fromEntries([...Object.entries(read()), [tabId, numberOf(url)]].slice(-MOST)));

export function forgetOwnLink(tabId: string): void {
  const { [tabId]: known, ...others } = read();
  if (known !== undefined) writeJson(pageStorage(), KEY, others);
}
