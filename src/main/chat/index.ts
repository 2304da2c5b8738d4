/**
 * The connection between the frame and the chat app in a page next to the others. Only main documents of the chat's own site, as the
 * engine identifies them, can use it. Frames inside them, and sites that the page navigated to, neither send nor receive anything.
 */
import type { Contents, PageAccess, Sender } from '../../platform/index.ts';
import { CHAT_HERE, CHAT_TAB, FROM_CHAT, type FromChat, TO_CHAT, type ToChat } from '../../shared/chat.ts';
import { encodeScreenshot } from '../pages/index.ts';
import { type Capability, type Shell, tell } from '../shell/index.ts';
import { authorizeExtraction, previewExtraction } from './extraction.ts';

/** The chat document that each page shows now, and the list it sent before anything was listening. */
const documents = new WeakMap<Contents, Sender['document']>();
const unheard = new WeakMap<Contents, unknown>();
/** Pages that the frame created for the chat. In a tab, the same app gets no special treatment. */
const followed = new WeakSet<Contents>();

const LIST: FromChat = 'quib-browser:chat-conversations';

export const chat: Capability = {
  name: 'chat',
  start(shell) {
    const { settings, platform } = shell;
    const { origin } = new URL(settings.chatUrl);
    const app: PageAccess = {
      pages: ({ contents, frame }) => frame.top && frame.origin === origin && contents.kind === 'guest',
    };
    const ends = [
      platform.channels.listen(CHAT_HERE, app, ({ contents, document }) => {
        documents.set(contents, document);
        unheard.delete(contents);
        say(shell, contents, CHAT_HERE, true);
        document.gone.addEventListener('abort', () => {
          if (documents.get(contents) !== document) return; // the page already has its next document
          documents.delete(contents);
          say(shell, contents, CHAT_HERE, false);
        });
      }),
      ...FROM_CHAT.map((channel) =>
        platform.channels.listen(channel, app, ({ contents }, payload) =>
          say(shell, contents, channel, payload ?? null),
        ),
      ),
    ];
    return () => {
      for (const end of ends) end();
    };
  },
  /** The chat has no room to open another page next to it, so links in messages open in tabs. */
  refusesWindow({ send }, opener, { url, disposition }) {
    if (!followed.has(opener) || disposition === 'popup' || !/^https?:/.test(url)) return false;
    send('vantle:new-tab', { url, background: disposition === 'background-tab' });
    return true;
  },
  commands: {
    'chat-follow'({ shell, ownedGuest }, { webContentsId }) {
      const page = ownedGuest(webContentsId, 'chat-follow');
      if (!page) return null;
      followed.add(page);
      if (documents.has(page)) say(shell, page, CHAT_HERE, true);
      if (unheard.has(page)) say(shell, page, LIST, unheard.get(page));
      unheard.delete(page);
      return null;
    },
    async 'chat-tell'({ ownedGuest }, { webContentsId, channel, payload }) {
      const page = ownedGuest(webContentsId, 'chat-tell');
      const document = page && followed.has(page) && documents.get(page);
      if (!document || document.gone.aborted || !TO_CHAT.includes(channel as ToChat)) return false;
      await document.tell(String(channel), payload);
      return !document.gone.aborted;
    },
    async 'capture-chat-share'({ ownedGuest }, { webContentsId, url }) {
      const page = ownedGuest(webContentsId, 'capture-chat-share');
      const isThere = async () => page?.shown === true && (await page.currentUrl()) === url;
      try {
        if (!page || !(await isThere())) return null;
        const picture = await page.capture();
        return (await isThere()) ? await encodeScreenshot(picture) : null;
      } catch {
        return null; // the page has closed in the meantime
      }
    },
    'chat-extraction-authorize': authorizeExtraction,
    'chat-extraction-preview': previewExtraction,
  },
};

function say(shell: Shell, page: Contents, channel: FromChat | typeof CHAT_HERE, payload: unknown): void {
  const isFollowed = followed.has(page);
  const isTabsList = channel === LIST && !isFollowed;
  if (isTabsList) unheard.set(page, payload);
  const context = (isFollowed || isTabsList) && page.window ? shell.contextOf(page.window) : null;
  const webContentsId = isFollowed ? page.id : CHAT_TAB;
  if (context) void tell(context.win, 'vantle:chat-said', { webContentsId, channel, payload });
}
