/** An unseen page of the chat. It finds out which conversations there are, and passes on what was requested outside the chat's panel. */
import { useContext, useEffect, useRef } from 'react';
import {
  ackChatAction,
  chatCompanionSnapshot,
  chatConversationFeedTimedOut,
  isListed,
  reportChatActionResult,
  settleChatConversations,
  subscribeChatCompanion,
  updateChatConversationMetadata,
} from '../state/chat.ts';
import { ChatPage } from './chat-page.ts';
import { CreateGuest } from './create-guest.ts';

const LIST_MS = 20_000;

export function ChatLoader() {
  const create = useContext(CreateGuest);
  const place = useRef<HTMLDivElement>(null);
  useEffect(() => {
    // Actions wait for the first list, which shows that the chat is listening.
    let hasList = false;
    const given = new Set<number>();
    const runActions = () => {
      if (!hasList) return;
      for (const { id, type, conversationId, handed } of chatCompanionSnapshot().actions) {
        // Skips actions already handed over or being sent, as this runs again on each change of
        // the chat's state.
        if (handed || given.has(id)) continue;
        given.add(id);
        // The id is marked before sending. If the message wasn't delivered, the mark is removed so
        // that a later run tries again.
        void page.say('quib-browser:chat-action', { type, conversationId }).then((isHeard) => {
          if (isHeard) ackChatAction(id);
          else given.delete(id);
        });
      }
    };
    const page = new ChatPage(create, place.current!, '', {
      here: () => {},
      failed: settleChatConversations,
      said(channel, payload) {
        if (channel === 'quib-browser:chat-action-result') reportChatActionResult(payload);
        if (channel !== 'quib-browser:chat-conversations') return;
        hasList = true;
        updateChatConversationMetadata(payload);
        runActions();
        if (isListed(chatCompanionSnapshot())) settleChatConversations();
      },
    });
    // Muted once attached, so that the hidden page makes no sound.
    page.view.on('attached', () => page.view.setMuted(true));
    const stop = subscribeChatCompanion(runActions);
    // Ends the wait if no list arrives. The timer isn't cancelled by a list, so it also fires
    // after one.
    const timer = setTimeout(() => {
      chatConversationFeedTimedOut();
      settleChatConversations();
    }, LIST_MS);
    // Unsubscribes before closing the page, so no action is sent to a disposed view.
    return () => {
      clearTimeout(timer);
      stop();
      page.close();
    };
  }, [create]);
  // A page that isn't rendered can't steal focus.
  return <div ref={place} hidden inert />;
}
