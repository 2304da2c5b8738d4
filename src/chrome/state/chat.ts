/**
 * What the frame knows about the user's conversations. They belong to the chat app, which says what there is and carries out what is
 * requested here. There is one record for the page, which is replaced as a whole with each change.
 */

import { useSyncExternalStore } from 'react';
import { host } from '#host';
import {
  boundedText,
  type ChatActionType,
  type ChatConversation,
  type ChatList,
  MAX_CHAT_CONVERSATIONS,
  MAX_CONVERSATION_ID,
  sanitizeChatConversationMetadata,
} from '../../shared/chat.ts';
import { type ChatShare, mobileChatShareUrl } from '../../shared/chat-share.ts';
import {
  type ChromeConfig,
  chatPanelPosition,
  DEFAULT_CHAT_PANEL_SIZE,
  withOpenChatConversation,
} from '../../shared/chrome-config.ts';
import type { PanelState } from '../../shared/records.ts';
import { settings } from './boot-record.ts';
import { say } from './command.ts';
import { pageStorage } from './storage.ts';
import type { ChromeState, CommandContext } from './types.ts';

export type ChatAction = { id: number; type: ChatActionType; conversationId: string };
export type ChatActionResult = { type: ChatActionType; conversationId: string; ok: boolean; error?: string };
export type ChatCompanionSnapshot = ChatList & {
  /** The conversation that the panel should open next. */
  targetConversationId: string | null;
  /** Incremented by each request to open a conversation, since the same one may be requested twice. */
  targets: number;
  /** The chat hasn't opened that conversation yet. */
  isOpening: boolean;
  /** Whether the chat has sent its list since this page started. */
  live: boolean;
  /** Actions that were requested and have no response yet. */
  actions: (ChatAction & { handed?: true })[];
  actionResult: ChatActionResult | null;
  /** Whether the last attempt to get the list is over, successful or not. */
  settled: boolean;
  /** Incremented by each attempt to get the list. Each one has its own page. */
  attempt: number;
};

const CACHE = 'quib.chat.conversations.v1';
const MAX_CHAT_ACTIONS = 16;
const ACTION_MS = 15_000;
const BURST_MS = 1500;
const OPENING_MS = 3000;
const ACTIONS: string[] = ['pin', 'unpin', 'remove'] satisfies ChatActionType[];
const UNANSWERED = 'Quib Chat did not answer. Nothing was changed.';

let snapshot: ChatCompanionSnapshot | null = null;
let lastAction = 0;
const listeners = new Set<() => void>();

export function chatCompanionSnapshot(): ChatCompanionSnapshot {
  return (snapshot ??= {
    conversations: readCache(),
    activeConversationId: null,
    complete: false,
    targetConversationId: null,
    targets: 0,
    isOpening: false,
    live: false,
    actions: [],
    actionResult: null,
    settled: false,
    attempt: 0,
  });
}

export function subscribeChatCompanion(listener: () => void): () => void {
  listeners.add(listener);
  return () => listeners.delete(listener);
}

export const useChatCompanion = (): ChatCompanionSnapshot =>
  useSyncExternalStore(subscribeChatCompanion, chatCompanionSnapshot);

function change(patch: Partial<ChatCompanionSnapshot>): void {
  snapshot = { ...chatCompanionSnapshot(), ...patch };
  for (const listener of [...listeners]) listener();
}

/** An empty list that may be incomplete never clears what is known. */
export function updateChatConversationMetadata(raw: unknown): void {
  const list = sanitizeChatConversationMetadata(raw);
  const { conversations, complete } = list;
  const before = chatCompanionSnapshot();
  const isNews = conversations.length > 0 || complete || before.conversations.length === 0;
  const isOpening = before.isOpening && list.activeConversationId !== before.targetConversationId;
  change({ ...(isNews && list), complete, live: true, isOpening });
  if (conversations.length > 0) guarded(() => pageStorage().setItem(CACHE, JSON.stringify({ conversations })));
  else if (complete) forgetCache();
}

export function chatConversationFeedTimedOut(): void {
  const { live, complete, conversations } = chatCompanionSnapshot();
  if (!live || complete) return;
  change({ complete: true });
  if (conversations.length === 0) forgetCache();
}

/** Whether all conversations are known, or as many as the chat ever reports. */
export const isListed = ({ live, complete, conversations }: ChatCompanionSnapshot): boolean =>
  live && (complete || conversations.length === MAX_CHAT_CONVERSATIONS);

/** Whether this window requests the chat's list on its own. Others do so only when the user opens the chat. */
export const loadsChats = ({ privateWindow, profile }: Pick<ChromeState, 'privateWindow' | 'profile'>): boolean =>
  host.desktop !== null && !privateWindow && !profile;

/** Requests the list again, with a new page: the user is waiting for it, or it is outdated. */
export const loadChatConversations = (): void =>
  change({ settled: false, complete: false, attempt: chatCompanionSnapshot().attempt + 1 });

let isInBurst = false;
/** Someone has sent a message while the chat is closed. A burst of messages causes one request for the list. */
export function hearChatNews(): void {
  if (isInBurst) return;
  isInBurst = true;
  setTimeout(() => {
    isInBurst = false;
    loadChatConversations();
  }, BURST_MS);
}

/** Takes the list from a chat in a tab. That chat doesn't know which conversation the panel shows. */
export const hearChatTab = (list: unknown): void =>
  updateChatConversationMetadata({
    ...(list as object),
    activeConversationId: chatCompanionSnapshot().activeConversationId,
  });
export const settleChatConversations = (): void => change({ settled: true });

export function requestChatAction({ type, conversationId: wanted }: Omit<ChatAction, 'id'>): void {
  const conversationId = boundedText(wanted, MAX_CONVERSATION_ID);
  if (!conversationId) return;
  const id = ++lastAction;
  const actions = [...chatCompanionSnapshot().actions, { id, type, conversationId }];
  change({ actions: actions.slice(-MAX_CHAT_ACTIONS) });
  if (host.phone) {
    ackChatAction(id);
    void host.phone.tell('chat-action', { type, conversationId });
  }
  setTimeout(() => {
    if (!chatCompanionSnapshot().actions.some((action) => action.id === id)) return;
    giveUpChatAction(id);
    showResult({ type, conversationId, ok: false, error: UNANSWERED });
  }, ACTION_MS);
}

/** Notes that the chat app has received the action. The action stays until the chat reports its result. */
export function ackChatAction(id: number): void {
  const { actions } = chatCompanionSnapshot();
  if (actions.some((action) => action.id === id && !action.handed))
    change({ actions: actions.map((action) => (action.id === id ? { ...action, handed: true } : action)) });
}

/** Gives up an action that got no response. It must not be carried out later, so the page that may still be working on it is replaced. */
function giveUpChatAction(id: number): void {
  const { actions, attempt } = chatCompanionSnapshot();
  change({ actions: actions.filter((action) => action.id !== id), attempt: attempt + 1 });
}

export function reportChatActionResult(raw: unknown): void {
  const { type, conversationId, ok, error } = (raw ?? {}) as Record<string, unknown>;
  const id = boundedText(conversationId, MAX_CONVERSATION_ID);
  if (!ACTIONS.includes(type as string) || !id) return;
  const problem = boundedText(error, 200);
  const { actions } = chatCompanionSnapshot();
  const done = actions.find((action) => action.type === type && action.conversationId === id);
  if (!done) return; // this action was not requested, or nothing waits for it anymore
  change({ actions: actions.filter((action) => action !== done) });
  showResult({ type: done.type, conversationId: id, ok: ok === true, ...(problem && { error: problem }) });
}

/** Reports the result of an action, except for a removal: the dialog that waits for it does that. */
function showResult(actionResult: ChatActionResult): void {
  const { type, ok, error } = actionResult;
  change({ actionResult });
  if (!ok && type !== 'remove') say('chat-action', type === 'pin' ? 'Not pinned' : 'Still pinned', error);
}

export function clearChatActionResult(): void {
  if (chatCompanionSnapshot().actionResult) change({ actionResult: null });
}

export function targetChatConversation(targetConversationId: string | null): void {
  const targets = chatCompanionSnapshot().targets + 1;
  change({ targetConversationId, targets, isOpening: true });
  setTimeout(() => {
    if (chatCompanionSnapshot().targets === targets) change({ isOpening: false }); // it may be gone, or the user has moved on in the chat
  }, OPENING_MS);
}

/** Called when the panel has closed: no conversation is shown anymore, and none should open. */
export const leaveChat = (): void =>
  change({ activeConversationId: null, targetConversationId: null, isOpening: false });

/** The conversation that the panel shows, or will show once the chat has it: a slow one must not reverse the next click. */
export const conversationInPanel = (chat: ChatCompanionSnapshot): string | null =>
  chat.isOpening ? chat.targetConversationId : chat.activeConversationId;

/** The conversations as they will be after the requested actions. */
export function shownConversations({ conversations, actions }: ChatCompanionSnapshot): ChatConversation[] {
  const pins = new Map(
    actions.filter(({ type }) => type !== 'remove').map(({ conversationId, type }) => [conversationId, type === 'pin']),
  );
  return pinnedFirst(
    conversations.map(({ pinned, ...rest }) => ({ ...rest, ...((pins.get(rest.id) ?? pinned) && { pinned: true }) })),
  );
}

export const pinnedFirst = (conversations: ChatConversation[]): ChatConversation[] => [
  ...conversations.filter(({ pinned }) => pinned),
  ...conversations.filter(({ pinned }) => !pinned),
];

export const chatConversationAction = (
  panelOpen: boolean,
  activeConversationId: string | null,
  selectedId: string,
): 'open' | 'close' => (panelOpen && activeConversationId === selectedId ? 'close' : 'open');

type Link = { present: boolean; liveTitle: string | null; renamed: boolean; unavailable: boolean };

/** The status of the conversation that a tab group is linked to. */
export function linkedChatConversationStatus(
  linkedId: string,
  savedTitle: string | undefined,
  conversations: ChatConversation[],
  complete: boolean,
): Link {
  const listed = conversations.find(({ id }) => id === linkedId);
  if (!listed) return { present: false, liveTitle: null, renamed: false, unavailable: complete };
  const renamed = listed.title !== (boundedText(savedTitle, 120) || 'Conversation');
  return { present: true, liveTitle: listed.title, renamed, unavailable: false };
}

export function rememberOpenChatConversation(config: ChromeConfig, conversationId: string | null): ChromeConfig | null {
  const next = withOpenChatConversation(config, conversationId);
  if (next === config) return null;
  void host.tell('set-chrome-config', { openChatConversationId: next.openChatConversationId });
  return next;
}

let panelPage = -1;
/** The visible panel's page, or -1. */
export const chatCompanionWebContentsId = (): number => panelPage;
export function setChatCompanionWebContentsId(id: number): void {
  panelPage = id > 0 ? id : -1;
}

type Window = Pick<CommandContext, 'dispatch' | 'getState'>;

let wantsKeyboard = false;
/** Whether the user has opened the chat and is waiting for it. */
export const isChatWanted = (): boolean => wantsKeyboard;
/** Whether the user opened the conversation to write there. True only once. */
export function takeChatKeyboard(): boolean {
  const wanted = wantsKeyboard;
  wantsKeyboard = false;
  return wanted;
}

/** Opens a conversation, or without an ID, whatever the chat shows by default. */
export function openChat({ dispatch, getState }: Window, conversationId?: string): void {
  if (host.phone) return void host.phone.tell('open-chat-conversation', conversationId ? { conversationId } : {});
  wantsKeyboard = true;
  const { config, ui } = getState();
  if (conversationId) {
    targetChatConversation(conversationId);
    const remembered = rememberOpenChatConversation(config, conversationId);
    if (remembered) dispatch({ config: remembered });
  }
  dispatch({ ui: { panel: chatPanel(config, ui.panel) } });
}

/** Shares something with the chat. The panel keeps it until the chat is ready; a phone's app opens the chat with it. */
export function shareWithChat(window: Window, chatShare: ChatShare): void {
  if (host.phone) {
    const target = mobileChatShareUrl(chatShare, settings().chatUrl);
    return void host.phone.tell('share-chat', { target });
  }
  openChat(window);
  window.dispatch({ ui: { chatShare } });
}

/** Opens a conversation. If the panel already shows it, closes the panel. */
export function selectChat(window: Window, conversationId: string): void {
  const shown = conversationInPanel(chatCompanionSnapshot());
  const action = chatConversationAction(isChatOpen(window.getState()), shown, conversationId);
  if (action === 'open') openChat(window, conversationId);
  else window.dispatch({ ui: { panel: null } });
}

export const startNewChat = ({ dispatch }: Pick<Window, 'dispatch'>): void => {
  if (host.phone) void host.phone.tell('open-chat-conversation', {});
  else dispatch({ ui: { newChat: true } });
};

export const isChatOpen = ({ ui }: Pick<ChromeState, 'ui'>): boolean => ui.panel?.kind === 'chat';

export const chatPanel = (config: ChromeConfig, open: PanelState | null): PanelState => ({
  kind: 'chat',
  pos: chatPanelPosition(config),
  size: open?.kind === 'chat' ? open.size : DEFAULT_CHAT_PANEL_SIZE,
});

function readCache(): ChatConversation[] {
  return (
    guarded(() => sanitizeChatConversationMetadata(JSON.parse(pageStorage().getItem(CACHE) ?? 'null')).conversations) ??
    []
  );
}
const forgetCache = () => guarded(() => pageStorage().removeItem(CACHE));

/** Accesses the storage. If there is none, the list is requested at each start. */
function guarded<Value>(work: () => Value): Value | undefined {
  try {
    return work();
  } catch {
    return undefined;
  }
}
