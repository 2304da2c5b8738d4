import { MessageCircle, Plus } from 'lucide-react';
import { useRef } from 'react';
import {
  chatCompanionSnapshot,
  conversationInPanel,
  isChatOpen,
  loadChatConversations,
  loadsChats,
  selectChat,
  shownConversations,
  startNewChat,
  useChatCompanion,
} from '../state/chat.ts';
import { useDispatch, useGetState, useStore } from '../state/store-context.ts';
import { badgeText } from '../ui/app-tile.ts';
import { ChatAvatar } from '../ui/chat-avatar.tsx';
import { Menu, type MenuItem, type MenuRow, SEPARATOR } from '../ui/overlay/index.ts';
import { useChatBadge } from './chat-section.tsx';

const NEW_CHAT = 'rail-chat:new';

/** The conversations in a menu, for when the sidebar has no room for a list. */
export function ChatRailButton() {
  const open = useStore(({ ui }) => ui.chatMenu);
  const isPanelOpen = useStore(isChatOpen);
  const badge = useChatBadge();
  const dispatch = useDispatch();
  const getState = useGetState();
  const button = useRef<HTMLButtonElement>(null);
  const items = useItems();
  const toggle = () => {
    const { settled, complete } = chatCompanionSnapshot();
    if (!open && settled && !complete) loadChatConversations();
    dispatch({ ui: { chatMenu: !open } });
  };
  const pick = ({ id }: MenuRow) =>
    id === NEW_CHAT ? startNewChat({ dispatch }) : selectChat({ dispatch, getState }, id);
  return (
    <>
      <button
        ref={button}
        type="button"
        className="icon-button rail-chat"
        aria-label={badge > 0 ? `Quib Chat, ${badge} unread` : 'Quib Chat'}
        data-tip="Quib Chat"
        aria-haspopup="menu"
        aria-expanded={open}
        aria-pressed={isPanelOpen}
        onClick={toggle}
      >
        <MessageCircle />
        {badge > 0 ? (
          <span className="badge" aria-hidden>
            {badgeText(badge)}
          </span>
        ) : null}
      </button>
      <Menu
        open={open}
        anchor={{ kind: 'element', ref: button }}
        width={260}
        side="right"
        align="start"
        label="Conversations"
        items={open ? items : []}
        onPick={pick}
        onDismiss={() => dispatch({ ui: { chatMenu: false } })}
        data-id="rail-chat-menu"
      />
    </>
  );
}

function useItems(): MenuItem[] {
  const companion = useChatCompanion();
  const isOpen = useStore(isChatOpen);
  const loads = useStore(loadsChats);
  const { complete, settled } = companion;
  const shown = conversationInPanel(companion);
  const isAwaited = isOpen || (loads && !settled);
  const none = complete ? 'No active conversations' : isAwaited ? 'Loading conversations…' : 'Conversations not loaded';
  const rows = shownConversations(companion).map((conversation): MenuRow => {
    const { id, title, lastMessage, unread } = conversation;
    return {
      id,
      label: title,
      icon: <ChatAvatar conversation={conversation} className="tiny" />,
      description: lastMessage,
      value: unread > 0 ? badgeText(unread) : undefined,
      checked: isOpen && id === shown,
    };
  });
  return [
    ...(rows.length > 0 ? rows : [{ id: 'rail-chat:none', label: none, disabled: true }]),
    SEPARATOR,
    { id: NEW_CHAT, label: 'New chat', icon: <Plus /> },
  ];
}
