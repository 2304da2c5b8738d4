import {
  AppWindow, ArrowLeft, ArrowLeftRight, ArrowRight, BookOpen, Clipboard, Columns2, Copy, Download, Eraser, Folder, FolderMinus, House, Image, KeyRound,
  LayoutGrid, Link, type LucideIcon, Maximize, MessageSquare, Moon, Pencil, Plus, Printer, RotateCw, Scissors, Search, ShieldCheck, Trash2, Undo2, X,
} from 'lucide-react';
import type { MenuItem } from '../../ui/overlay/index.ts';

const ICONS: Record<string, LucideIcon> = {
  back: ArrowLeft, forward: ArrowRight, reload: RotateCw, find: Search, reader: BookOpen, print: Printer, 'discuss-chat': MessageSquare,
  cut: Scissors, copy: Copy, paste: Clipboard, 'generate-password': KeyRound, 'copy-link': Link, 'copy-image': Image, 'download-image': Download,
  'make-app': LayoutGrid, 'make-primary': Maximize, 'swap-panes': ArrowLeftRight, 'group:new': Plus, 'group:none': FolderMinus,
  hibernate: Moon, 'hibernate-app': Moon, 'hibernate-all': Moon, 'open-split': Columns2, 'open-new-window': AppWindow, 'site-perms': ShieldCheck,
  'clear-data': Eraser, 'close-tab': X, 'close-app': Trash2, 'go-home': House, rename: Pencil, edit: Pencil, delete: Trash2, demote: Undo2,
  'group-tab-chat': MessageSquare,
};

/** The rows of context menus come without pictures; one table draws the same action alike everywhere. */
export function withIcons(items: MenuItem[]): MenuItem[] {
  return items.map((item) => {
    if (!('id' in item) || item.icon) return item;
    const Icon = ICONS[item.id] ?? (item.id.startsWith('group:') ? Folder : null);
    return Icon ? { ...item, icon: <Icon /> } : item;
  });
}
