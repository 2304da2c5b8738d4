/** What the chat knows: people and conversations, what is open, what was written and is not known to have arrived. */
import type { ChatShare } from '../../../src/shared/chat-share.ts';
import type { Chat, Line } from '../../chats.ts';
import { kept } from '../app.ts';
import type { Known } from './service.ts';

export const known: Known = { me: null, people: [], chats: [] };
export const nameOf = (id: string): string =>
  id === known.me?.id ? 'You' : (known.people.find((one) => one.id === id)?.name ?? 'Somebody');
/** A person has the color of your conversation with them, which the browser's frame lists by its id. */
export const seedOf = (id: string): string =>
  known.chats.find(({ kind, people }) => kind === 'pair' && people[0]?.id === id)?.id ?? id;
export const chatOf = (id: string | null): Chat | undefined => known.chats.find((chat) => chat.id === id);
export const inOrder = (): Chat[] => known.chats.toSorted((a, b) => Number(b.pinned) - Number(a.pinned));

/** The open conversation and what has been loaded of it. */
export const opened = { id: null as string | null, lines: [] as Line[], areLinesHere: false, hasEarlier: false };

/** The address includes the open conversation, so that its notifications lead to this page, and none appear while it is visible. */
export function setOpen(id: string | null): void {
  if (id !== opened.id) Object.assign(opened, { id, lines: [], areLinesHere: false, hasEarlier: false });
  history.replaceState(null, '', id ? `/#${id}` : '/');
}

/** A page from the browser. `ratio` is its picture's width divided by its height. */
export type Page = ChatShare & { ratio?: number };
export type Draft = { text?: string; share?: Page | undefined };
/** `mark` lets the service detect retries. */
export type Sent = { mark: string; text: string; share?: Page | undefined };

const keep = (key: string, value: object | null): void =>
  value ? localStorage.setItem(key, JSON.stringify(value)) : localStorage.removeItem(key);

/** Unsent text and pages shared from the browser. Drafts outlive the panel, and are stored per user. */
export const drafts = {
  key: (id: string | null) => `draft:${known.me?.id}:${id ?? ''}`,
  of(id: string | null): Draft {
    return kept(this.key(id), {}).value;
  },
  keep(id: string | null, draft: Draft): void {
    keep(this.key(id), draft.text || draft.share ? draft : null);
  },
};

/** Sent messages that are not yet confirmed. */
export const unsent = {
  key: (id: string) => `unsent:${known.me?.id}:${id}`,
  of(id: string): Sent[] {
    return kept(this.key(id), []).value;
  },
  add(id: string, line: Sent): void {
    keep(this.key(id), [...this.of(id), line]);
  },
  drop(id: string, marks: string[]): void {
    const left = this.of(id).filter(({ mark }) => !marks.includes(mark));
    keep(this.key(id), left.length > 0 ? left : null);
  },
};
/** Confirmed messages that are not yet in their conversation's list. */
export const arrived = new Set<Sent & { id: string }>();
/** Conversations with a message in flight from here. */
export const sending = new Set<string>();
/** Why the last attempt failed, by conversation. */
export const refusals = new Map<string, { message: string; isRefused: boolean }>();

/** The last message of a conversation, on one line. */
export function lastWords({ id, last }: Chat): string | null {
  const left = sending.has(id) ? undefined : unsent.of(id).at(-1);
  if (left) return `Not sent: ${left.text || left.share?.title}`.replaceAll('\n', ' ');
  return last && `${last.by === known.me?.id ? 'You: ' : ''}${last.text}`.replaceAll('\n', ' ');
}
