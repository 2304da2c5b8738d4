/** The chat app beside the pages, and what it is shown of them. */
import type { CHAT_HERE, ChatExtractResult, FromChat, ToChat } from '../chat.ts';
import { accountWindows, event, everyWindow, request } from './declared.ts';

export type ChatExtractWish = { groupId: string; targets: { tabId: string; url: string; webContentsId: number }[] };
type Failed = { ok: false; reason: string };

export const chatBridge = {
  commands: {
    /** This page of the window is the chat's: listen to its messages from now on. */
    'chat-follow': request<(page: { webContentsId: number }) => null>({ from: everyWindow }),
    /** False if no document of the chat is there to receive it. */
    'chat-tell': request<(message: { webContentsId: number; channel: ToChat; payload: unknown }) => boolean>({
      from: everyWindow,
    }),
    /** Null unless the page is visible and still at this address. */
    'capture-chat-share': request<(page: { webContentsId: number; url: string }) => string | null>({
      from: everyWindow,
    }),
    'chat-extraction-authorize': request<(wish: ChatExtractWish) => { ok: true; capability: string } | Failed>({
      from: accountWindows,
      refused: { ok: false, reason: 'restricted' },
    }),
    'chat-extraction-preview': request<
      (given: { capability: string }) => { ok: true; results: ChatExtractResult[] } | Failed
    >({ from: accountWindows, refused: { ok: false, reason: 'restricted' } }),
  },
  events: {
    'vantle:chat-said':
      event<[message: { webContentsId: number; channel: FromChat | typeof CHAT_HERE; payload: unknown }]>('record'),
  },
};
