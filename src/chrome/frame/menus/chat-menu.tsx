import { MessageSquare, Pin, PinOff, Settings, Trash2 } from 'lucide-react';
import { host } from '#host';
import type { ChatConversation } from '../../../shared/chat.ts';
import type { TabGroup } from '../../../shared/records.ts';
import { clearChatActionResult, requestChatAction } from '../../state/chat.ts';
import type { CommandContext } from '../../state/types.ts';
import { type MenuItem, SEPARATOR } from '../../ui/overlay/index.ts';

export function chatRowMenuItems({ id, title, pinned }: ChatConversation): MenuItem[] {
  return [
    {
      id: 'chat-pin',
      label: pinned ? 'Unpin' : 'Pin',
      icon: pinned ? <PinOff /> : <Pin />,
      run: () => requestChatAction({ type: pinned ? 'unpin' : 'pin', conversationId: id }),
    },
    // A conversation's settings are a page of the chat, and on phones, the chat is a separate app.
    ...(host.desktop
      ? [
          {
            id: 'chat-settings',
            label: 'Settings…',
            icon: <Settings />,
            run: ({ dispatch }: CommandContext) => dispatch({ ui: { chatSettings: { id, title } } }),
          },
        ]
      : []),
    SEPARATOR,
    {
      id: 'chat-remove',
      label: 'Remove…',
      icon: <Trash2 />,
      danger: true,
      run({ dispatch }) {
        clearChatActionResult();
        dispatch({ ui: { chatRemove: { id, title } } });
      },
    },
  ];
}

/** What the chat can do with a group's tabs. */
export function groupChatMenuItems({ id, title, chatConversationId, chatConversationTitle }: TabGroup): MenuItem[] {
  const name = title || 'group';
  return [
    {
      id: 'group-tab-chat',
      label: `Ask Quibnet about tabs in ${name}…`,
      icon: <MessageSquare />,
      run: ({ dispatch }) => dispatch({ ui: { groupTabChatDialog: { groupId: id } } }),
    },
    {
      id: 'group-chat',
      label: chatConversationId
        ? `Linked chat: ${chatConversationTitle || 'Conversation'}…`
        : `Associate a chat with ${name}…`,
      run: ({ dispatch }) => dispatch({ ui: { groupChatDialog: { groupId: id } } }),
    },
  ];
}
