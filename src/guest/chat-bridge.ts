/**
 * `quibBrowser` in the chat app. What the frame says waits until the app is listening, and what the app says is cut to size before it
 * leaves the page.
 */
import {
  boundedText,
  CHAT_HERE,
  type ChatAction,
  type ChatBridge,
  type ChatContext,
  MAX_CONVERSATION_ID,
  sanitizeChatConversationMetadata,
} from '../shared/chat.ts';
import { CHAT_SHARE_CHANNEL, createChatShare } from '../shared/chat-share.ts';
import type { PageHost } from '../shared/quib-host.ts';

type Fields = Record<string, unknown>;
type Listener<Value> = (value: Value) => unknown;
const ACTIONS = ['pin', 'unpin', 'remove', 'new'];

export function chatBridge(host: PageHost): ChatBridge {
  const shares = waiting(host.on, CHAT_SHARE_CHANNEL, readShare, ({ id }) =>
    host.send('quib-browser:share-accepted', id),
  );
  const actions = waiting(host.on, 'quib-browser:chat-action', readAction);
  const selections = waiting(
    host.on,
    'quib-browser:chat-select',
    (id) => text(id).slice(0, MAX_CONVERSATION_ID) || null,
  );

  let context: ChatContext | null = null;
  const contextListeners = new Set<Listener<ChatContext>>();
  host.on('quib-browser:chat-context', (given) => {
    const { embedded, theme, frame, conversationPicker } = fields(given);
    if (embedded !== true) return;
    context = {
      embedded,
      theme: theme === 'dark' ? 'dark' : 'light',
      ...(typeof frame === 'string' && frame && { frame: frame.slice(0, 32) }),
      ...(conversationPicker === true && { conversationPicker }),
    };
    for (const listener of [...contextListeners]) call(listener, context);
  });

  host.send(CHAT_HERE);
  return {
    onShare: shares,
    onAction: actions,
    onSelectConversation: selections,
    onContext(listener) {
      contextListeners.add(listener);
      if (context) call(listener, context);
      return () => void contextListeners.delete(listener);
    },
    publishConversations: (list) =>
      host.send('quib-browser:chat-conversations', {
        ...sanitizeChatConversationMetadata(list),
        loaded: fields(list).loaded === true,
      }),
    publishCreatedConversation(id) {
      if (typeof id === 'string') host.send('quib-browser:chat-created', id.trim().slice(0, MAX_CONVERSATION_ID));
    },
    publishActionResult: (result) => host.send('quib-browser:chat-action-result', result),
  };
}

/** Returns the app's subscribe function. `taken` is called for what at least one listener has handled without an error. */
function waiting<Value>(
  on: (channel: string, listener: (given: unknown) => void) => unknown,
  channel: string,
  read: (given: unknown) => Value | null,
  taken: (value: Value) => void = () => {},
) {
  const listeners = new Set<Listener<Value>>();
  let queue: Value[] = [];
  const deliver = (value: Value) => {
    const heard = [...listeners].map((listener) => call(listener, value));
    if (heard.includes(true)) taken(value);
  };
  on(channel, (given) => {
    const value = read(given);
    if (value === null) return;
    if (listeners.size > 0) deliver(value);
    else queue.push(value);
  });
  return (listener: Listener<Value>) => {
    listeners.add(listener);
    const early = queue;
    queue = [];
    for (const value of early) deliver(value);
    return () => void listeners.delete(listener);
  };
}

function call<Value>(listener: Listener<Value>, value: Value): boolean {
  try {
    listener(value);
    return true;
  } catch (error) {
    reportError(error);
    return false;
  }
}

function readShare(given: unknown) {
  const { id, title, url, excerpt, screenshot } = fields(given);
  const { dataUrl, name } = fields(screenshot);
  return createChatShare(
    {
      title: text(title),
      url: text(url),
      excerpt: text(excerpt),
      ...(screenshot !== undefined && { screenshot: { dataUrl: text(dataUrl), name: text(name) } }),
    },
    ...(typeof id === 'string' ? [id.slice(0, 100)] : []),
  );
}

function readAction(given: unknown): ChatAction | null {
  const { type, conversationId } = fields(given);
  const id = boundedText(conversationId, MAX_CONVERSATION_ID);
  if (!ACTIONS.includes(text(type)) || (!id && type !== 'new')) return null;
  return { type, ...(id && { conversationId: id }) } as ChatAction;
}

const text = (value: unknown): string => (typeof value === 'string' ? value.trim() : '');
const fields = (value: unknown): Fields => (typeof value === 'object' && value !== null ? (value as Fields) : {});
