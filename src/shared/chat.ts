/** What the frame and the chat app say to each other. Each end checks all of it: the chat's page is a page like any other. */
import { CHAT_SHARE_ACK_CHANNEL, CHAT_SHARE_CHANNEL, type ChatShare } from './chat-share.ts';

export type ChatConversation = {
  id: string;
  title: string;
  unread: number;
  pinned?: true;
  lastMessage?: string;
  image?: string;
};
export type ChatList = { conversations: ChatConversation[]; activeConversationId: string | null; complete: boolean };
/** What the frame can ask the chat to do with a conversation. */
export type ChatActionType = 'pin' | 'unpin' | 'remove';
export type ChatContext = {
  embedded: true;
  theme: 'light' | 'dark';
  /** The frame lists the conversations itself. */
  conversationPicker?: true;
  /** The frame's own color. */
  frame?: string;
};
/** `quibBrowser` in the chat's pages. Each `on…` returns an unsubscribe function. */
export type ChatBridge = {
  onContext(hear: (context: ChatContext) => void): () => void;
  /** A share counts as taken once a listener received it without an error. */
  onShare(hear: (share: ChatShare) => void): () => void;
  onSelectConversation(hear: (id: string | null) => void): () => void;
  onAction(hear: (action: ChatAction) => void): () => void;
  publishConversations(list: ChatList & { loaded: boolean }): void;
  publishCreatedConversation(id: string): void;
  publishActionResult(result: ChatAction & { ok: boolean; error?: string }): void;
};
export type ChatAction = { type: ChatActionType; conversationId: string } | { type: 'new'; conversationId?: string };

/** Sent from the frame to the chat. */
export const TO_CHAT = [
  'quib-browser:chat-context',
  'quib-browser:chat-select',
  'quib-browser:chat-action',
  CHAT_SHARE_CHANNEL,
] as const;
/** Sent from the chat to the frame. */
export const FROM_CHAT = [
  'quib-browser:chat-conversations',
  'quib-browser:chat-action-result',
  'quib-browser:chat-created',
  CHAT_SHARE_ACK_CHANNEL,
] as const;
/** Each document of the chat first announces itself. The frame gets `true`, and `false` when that document is gone. */
export const CHAT_HERE = 'quib-browser:chat-here';
/** Used instead of a page's number for the list that the chat has published in an ordinary tab. */
export const CHAT_TAB = -1;
export type ToChat = (typeof TO_CHAT)[number];
export type FromChat = (typeof FROM_CHAT)[number];

export const MAX_CHAT_CONVERSATIONS = 24;
export const MAX_CONVERSATION_ID = 160;
const MAX_IMAGE_URL = 512;

/** Removes control characters and those that change the text direction. */
export function boundedText(value: unknown, max: number): string {
  if (typeof value !== 'string') return '';
  return [...value]
    .filter((character) => {
      const code = character.charCodeAt(0);
      return !(code < 32 || code === 127 || (code >= 0x202a && code <= 0x202e) || (code >= 0x2066 && code <= 0x2069));
    })
    .join('')
    .trim()
    .slice(0, max);
}

export function webImageUrl(value: unknown): string | undefined {
  const url = typeof value === 'string' ? URL.parse(value.trim().slice(0, MAX_IMAGE_URL)) : null;
  return url && /^https?:$/.test(url.protocol) ? url.href : undefined;
}

/** Counts as complete only if nothing was left out; an empty list, only if the chat reports that it is loaded. */
export function sanitizeChatConversationMetadata(raw: unknown): ChatList {
  const { conversations, activeConversationId, complete, loaded } = (raw ?? {}) as Record<string, unknown>;
  const given = Array.isArray(conversations) ? conversations.slice(0, MAX_CHAT_CONVERSATIONS) : [];
  const byId = new Map<string, ChatConversation>();
  for (const entry of given) {
    const { id: rawId, title, unread, pinned, lastMessage, image } = (entry ?? {}) as Record<string, unknown>;
    const id = boundedText(rawId, MAX_CONVERSATION_ID);
    if (!id || byId.has(id)) continue;
    const last = boundedText(lastMessage, 160);
    const picture = webImageUrl(image);
    byId.set(id, {
      id,
      title: boundedText(title, 120) || 'Conversation',
      unread: Number.isFinite(unread) ? Math.min(999, Math.max(0, Math.trunc(unread as number))) : 0,
      ...(pinned === true && { pinned }),
      ...(last && { lastMessage: last }),
      ...(picture && { image: picture }),
    });
  }
  const active = boundedText(activeConversationId, MAX_CONVERSATION_ID);
  const isAll = Array.isArray(conversations) && byId.size === conversations.length;
  return {
    conversations: [...byId.values()],
    activeConversationId: byId.has(active) ? active : null,
    complete: isAll && complete === true && (byId.size > 0 || loaded === true),
  };
}

// What is extracted from tabs for a question about them

export const MAX_CHAT_EXTRACT_TABS = 8;
export const MAX_CHAT_EXTRACT_CHARS = 360;

/** URL parameters whose values grant access. */
export const SENSITIVE_QUERY_KEY =
  /^(?:(?:access|refresh|id|oauth)?[_-]?token|auth|authorization|client[_-]?secret|code|credential|(?:api[_-]?)?key|jwt|password|secret|session|sig|signature|state|ticket)$/i;

export type PageSummary = { kind: 'selection' | 'description'; text: string };
export type ChatExtractResult = { tabId: string } & (
  | ({ status: 'included' } & PageSummary)
  | { status: 'unavailable'; reason: 'no-safe-summary' | 'extraction-failed' }
  | { status: 'changed'; reason: 'guest-changed' }
);

/** Returns the address unchanged if nothing in it grants access, and null if something would have to be removed first. */
export function safeChatExtractTargetUrl(value: unknown): string | null {
  if (typeof value !== 'string' || value.length > 2048) return null;
  const url = URL.parse(value);
  if (!url || !/^https?:$/.test(url.protocol) || url.username || url.password || url.hash) return null;
  const isOpen = [...url.searchParams.keys()].some((key) => SENSITIVE_QUERY_KEY.test(key));
  return !isOpen && url.href === value ? value : null;
}

/** The text as a single line, whatever line breaks the page had. */
export function sanitizeChatExtractText(value: unknown): string | null {
  if (typeof value !== 'string') return null;
  const line = value
    .replace(/[\u0000-\u001f\u007f\u202a-\u202e\u2066-\u2069]/g, ' ')
    .replace(/\s+/g, ' ')
    .trim();
  return line.slice(0, MAX_CHAT_EXTRACT_CHARS) || null;
}
