import {
  Bookmark,
  Box,
  Briefcase,
  Camera,
  Code,
  Folder,
  Globe,
  Heart,
  type LucideIcon,
  Music,
  Newspaper,
  Star,
  Tag,
} from 'lucide-react';
import type { TabGroup } from '../../shared/records.ts';
import type { MenuItem } from './overlay/index.ts';

/** The keys are stored in groups. */
export const GROUP_ICONS: Record<string, LucideIcon> = {
  folder: Folder,
  star: Star,
  briefcase: Briefcase,
  bookmark: Bookmark,
  heart: Heart,
  box: Box,
  tag: Tag,
  globe: Globe,
  code: Code,
  news: Newspaper,
  music: Music,
  camera: Camera,
};
export const GROUP_ICON_KEYS = Object.keys(GROUP_ICONS);
export const DEFAULT_GROUP_ICON = 'folder';
export const GROUP_COLORS = ['#ff5500', '#1971c2', '#2f9e44', '#9c36b5', '#e03131', '#0c8599', '#f08c00', '#495057'];
export const DEFAULT_GROUP_COLOR = '#ff5500';

export const GROUP_TAB_CHAT_MENU_ID = 'group-tab-chat';
export const GROUP_CHAT_MENU_ID = 'group-chat';

export function GroupIcon({
  icon,
  color = DEFAULT_GROUP_COLOR,
  size = 14,
}: {
  icon?: string;
  color?: string;
  size?: number;
}) {
  const Glyph = (icon && Object.hasOwn(GROUP_ICONS, icon) && GROUP_ICONS[icon]) || Folder;
  return <Glyph size={size} color={color} aria-hidden />;
}

export function groupChatMenuItems(
  group: Pick<TabGroup, 'title' | 'chatConversationId' | 'chatConversationTitle'>,
): MenuItem[] {
  const name = group.title || 'group';
  const link = group.chatConversationId
    ? `Linked chat: ${group.chatConversationTitle || 'Conversation'}…`
    : `Associate a chat with ${name}…`;
  return [
    { id: GROUP_TAB_CHAT_MENU_ID, label: `Ask Quibnet about tabs in ${name}…` },
    { id: GROUP_CHAT_MENU_ID, label: link },
  ];
}
