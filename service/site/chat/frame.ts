/**
 * The browser around the chat. It lists the conversations itself, and shows notifications for messages that arrive while the chat is
 * closed.
 */
import { inOrder, known, lastWords, opened } from './state.ts';

export const frame = globalThis.quibBrowser;
export const MOST_LISTED = 24;

/** Tells the frame what to list. */
export function publish(): void {
  frame?.publishConversations?.({
    conversations: inOrder()
      .slice(0, MOST_LISTED)
      .map((chat) => ({
        id: chat.id,
        title: chat.title,
        unread: chat.unread,
        ...(chat.pinned && { pinned: true }),
        lastMessage: lastWords(chat) ?? '',
      })),
    activeConversationId: opened.id,
    complete: known.chats.length <= MOST_LISTED,
    loaded: true,
  });
}

let hasNotices = false;
const askForNotices = (given: { onlyWhileRunning?: true }): void =>
  void globalThis.QuibNative?.invoke('push.register', given).then(
    () => {
      hasNotices = true;
    },
    () => {},
  );

/** Everyone gets notifications while the browser is running. */
export const noticesWhileRunning = (): void => {
  if (!hasNotices) askForNotices({ onlyWhileRunning: true });
};
/** Once the user has sent a message, the browser listens even without a window, so that no reply is missed. */
export const noticesAlways = (): void => askForNotices({});
