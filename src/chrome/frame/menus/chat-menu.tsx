import { Pin, PinOff, Settings, Trash2 } from 'lucide-react';
import type { ChatConversation } from '../../../shared/chat.ts';
import { clearChatActionResult, requestChatAction } from '../../state/chat.ts';
import { type MenuItem, SEPARATOR } from '../../ui/overlay/index.ts';

export function chatRowMenuItems({ id, title, pinned }: ChatConversation): MenuItem[] {
  return [
    {
      id: 'chat-pin',
      label: pinned ? 'Unpin' : 'Pin',
      icon: pinned ? <PinOff /> : <Pin />,
      run: () => requestChatAction({ type: pinned ? 'unpin' : 'pin', conversationId: id }),
    },
    {
      id: 'chat-settings',
      label: 'Settings…',
      icon: <Settings />,
      run: ({ dispatch }) => dispatch({ ui: { chatSettings: { id, title } } }),
    },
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
