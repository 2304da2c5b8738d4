/** Runs an unseen page of the chat, but only as long as it has something to do. */

import { Suspense, useEffect, useRef } from 'react';
import { useAtRest } from '../state/at-rest.ts';
import {
  chatCompanionSnapshot,
  chatPanel,
  isChatOpen,
  leaveChat,
  loadsChats,
  rememberOpenChatConversation,
  targetChatConversation,
  updateChatConversationMetadata,
  useChatCompanion,
} from '../state/chat.ts';
import { useFirstPageThere } from '../state/first-page.ts';
import { filled } from '../state/first-state.ts';
import { useDispatch, useGetState, useStore } from '../state/store-context.ts';
import { later } from '../ui/later.tsx';

const ChatLoader = later(async () => (await import('../content/chat-loader.tsx')).ChatLoader);

export function ChatKeeper() {
  const { complete, settled, actions, attempt, activeConversationId } = useChatCompanion();
  const isOpen = useStore(isChatOpen);
  // A collapsed section and a small sidebar show only the number of unread messages, which comes with the list.
  const isListShown = useStore((state) => loadsChats(state) && state.tabs.length > 0);
  const isPageThere = useFirstPageThere();
  const isAtRest = useAtRest();
  const isMenuOpen = useStore(({ ui }) => ui.chatMenu);
  useOpenChat(isOpen, activeConversationId);
  const isSignedOut = useStore((state) => loadsChats(state) && state.ui.account?.loggedIn === false);
  useEffect(() => {
    // Clear the list, since someone else may sign in next.
    if (isSignedOut) updateChatConversationMetadata({ conversations: [], complete: true, loaded: true });
  }, [isSignedOut]);
  // Until the list is requested, the one from the last run is shown.
  const isTime = isAtRest || isMenuOpen || attempt > 0;
  const isWanted = (isListShown && isTime && !isOpen && !settled && !complete) || actions.length > 0;
  return isPageThere && isWanted ? (
    <Suspense>
      <ChatLoader key={attempt} />
    </Suspense>
  ) : null;
}

/** The conversation beside the pages is restored on the next start, and forgotten once the panel is closed. */
function useOpenChat(isOpen: boolean, activeId: string | null): void {
  const dispatch = useDispatch();
  const getState = useGetState();
  const wasOpen = useRef(false);
  useEffect(() => {
    void filled.then(() => {
      const { config, ui } = getState();
      const id = config.openChatConversationId;
      if (!id || (ui.panel && !isChatOpen({ ui })) || chatCompanionSnapshot().targets > 0) return;
      targetChatConversation(id);
      if (!ui.panel) dispatch({ ui: { panel: chatPanel(config, null) } });
    });
  }, [dispatch, getState]);
  useEffect(() => {
    const remember = (id: string | null) => {
      const config = rememberOpenChatConversation(getState().config, id);
      if (config) dispatch({ config });
    };
    if (isOpen && activeId) remember(activeId);
    if (wasOpen.current && !isOpen) {
      leaveChat();
      remember(null);
      dispatch({ ui: { chatShare: null } }); // the draft would be unexpected when the panel next opens
    }
    wasOpen.current = isOpen;
  }, [isOpen, activeId, dispatch, getState]);
}
