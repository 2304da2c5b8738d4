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

/** The icons by key. Groups store these keys. */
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
export const GROUP_COLORS = {
  '#ff5500': 'orange',
  '#1971c2': 'blue',
  '#2f9e44': 'green',
  '#9c36b5': 'purple',
  '#e03131': 'red',
  '#0c8599': 'teal',
  '#f08c00': 'yellow',
  '#495057': 'gray',
};
export const DEFAULT_GROUP_COLOR = '#ff5500';

export function GroupIcon({
  icon,
  color = 'currentColor',
  size = 14,
}: {
  icon?: string;
  color?: string;
  size?: number;
}) {
  const Glyph = (icon && Object.hasOwn(GROUP_ICONS, icon) && GROUP_ICONS[icon]) || Folder;
  return <Glyph size={size} color={color} aria-hidden />;
}
