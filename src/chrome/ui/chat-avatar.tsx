import type { ChatConversation } from '../../shared/chat.ts';
import { conversationTile } from './app-tile.ts';
import { TileIcon } from './tile-icon.tsx';

/** The conversation's picture, or a letter on its own color. */
export function ChatAvatar({
  conversation: { id, title, image },
  className = 'small',
}: {
  conversation: ChatConversation;
  className?: string;
}) {
  return (
    <TileIcon
      icon={image}
      tile={{ ...conversationTile(id, title), brand: false }}
      className={className}
      letterSize={className === 'small' ? 12 : 11}
    />
  );
}
