/**
 * Turns several tabs into one draft for the chat. It takes only as much as fits, and removes anything from their addresses that would
 * let others in.
 */
import { type ChatExtractResult, SENSITIVE_QUERY_KEY, sanitizeChatExtractText } from '../../shared/chat.ts';
import { type ChatShare, createChatShare, MAX_EXCERPT_LENGTH } from '../../shared/chat-share.ts';
import type { ChromeTab } from '../../shared/records.ts';

const MAX_SOURCE_TITLE = 160;
const MAX_SOURCE_URL = 1024;

export type TabSource = { tabId: string; title: string; url: string };

/** What the draft says about a tab. Null for a tab without an address that others could open. */
export function sourceOf({ id, title, url }: Pick<ChromeTab, 'id' | 'title' | 'url'>): TabSource | null {
  const address = url.length <= MAX_SOURCE_URL ? URL.parse(url) : null;
  if (!address || !/^https?:$/.test(address.protocol)) return null;
  address.username = address.password = address.hash = '';
  for (const key of [...address.searchParams.keys()])
    if (SENSITIVE_QUERY_KEY.test(key)) address.searchParams.delete(key);
  const name = title
    .replace(/[\u0000-\u001f\u007f\u202a-\u202e]/g, '')
    .trim()
    .slice(0, MAX_SOURCE_TITLE);
  return { tabId: id, title: name || address.hostname, url: address.href.slice(0, MAX_SOURCE_URL) };
}

export type TabQuestion = { share: ChatShare | null; included: number; omitted: number };

/** `previews` contains the text that the user has seen from some of them; null if none was requested. */
export function questionAbout(chosen: TabSource[], previews: ChatExtractResult[] | null): TabQuestion {
  const sources = chosen.filter(({ url }, index) => chosen.findIndex((other) => other.url === url) === index);
  const [first, ...others] = sources;
  if (!first) return { share: null, included: 0, omitted: 0 };
  const chunks = previews
    ? sources.map((source, index) => withPreview(source, index + 1, previews))
    : others.map(({ title, url }) => `${title} — ${url}`);
  const taken: string[] = [];
  for (const chunk of chunks) {
    if ([...taken, chunk].join('\n').length > MAX_EXCERPT_LENGTH) break;
    taken.push(chunk);
  }
  const included = taken.length + (previews ? 0 : 1);
  const share = createChatShare({ title: first.title, url: first.url, excerpt: taken.join('\n') });
  return { share, included, omitted: sources.length - included };
}

function withPreview({ tabId, title, url }: TabSource, number: number, previews: ChatExtractResult[]): string {
  const head = `[${number}] ${title} — ${url}`;
  const preview = previews.find((result) => result.tabId === tabId);
  const text = preview?.status === 'included' ? sanitizeChatExtractText(preview.text) : null;
  if (preview?.status !== 'included' || !text) return head;
  return `${head}\n[${number}] ${KINDS[preview.kind]}: ${text}`;
}
export const KINDS = { selection: 'Selected text', description: 'Page description' };
