/** The tools that can be docked next to or below the pages, with one record each. The frame and the commands are built from them. */
import {
  ChartNoAxesColumn,
  ChevronsLeftRight,
  Clock,
  Download,
  KeyRound,
  type LucideIcon,
  Monitor,
} from 'lucide-react';
import type { ComponentType } from 'react';
import { DEFAULT_CHAT_PANEL_SIZE } from '../../shared/chrome-config.ts';
import type { PanelPos } from '../../shared/records.ts';
import type { Command } from '../state/command.ts';
import { later } from '../ui/later.tsx';

/**
 * What a record leaves out has a meaning: without isBrief the panel is reopened at the next start,
 * and without command there is no command that toggles it. Code that reads icon or command has to
 * cope with undefined, as the chat record has neither.
 */
export type PanelRecord = {
  /**
   * The key by which panelOf finds the record. It has to be unique, since a second record with the
   * same kind would never be found.
   */
  kind: string;
  title: string;
  icon?: LucideIcon;
  /** Where the panel can be docked; it opens in the first place. */
  places: [PanelPos, ...PanelPos[]];
  /**
   * One number for every place in places, so it has to suit the panel both beside and below the
   * pages.
   */
  size: number;
  /**
   * Takes no props, so a panel has to get its data through hooks or modules of its own. The
   * records below put the import inside a function, so loading this list doesn't load the panels'
   * modules.
   */
  Content: ComponentType;
  /** Set for a panel that isn't reopened at the next start. */
  isBrief?: true;
  /** The command that opens and closes the panel. */
  command?: Pick<Command, 'name' | 'menu'> & { label?: string; keywords?: string };
};

export const PANELS: PanelRecord[] = [
  {
    kind: 'taskmgr',
    title: 'Task Manager',
    icon: ChartNoAxesColumn,
    places: ['bottom', 'right'],
    size: 260,
    Content: later(async () => (await import('./task-manager.tsx')).TaskManager),
    command: { name: 'toggle-task-manager', keywords: 'cpu memory processes', menu: { in: 'tools', at: 40 } },
  },
  {
    kind: 'downloads',
    title: 'Downloads',
    icon: Download,
    places: ['right', 'bottom'],
    size: 320,
    Content: later(async () => (await import('./downloads.tsx')).Downloads),
    command: { name: 'toggle-downloads', keywords: 'files', menu: { in: 'page', at: 50 } },
  },
  {
    kind: 'history',
    title: 'History',
    icon: Clock,
    places: ['right', 'bottom'],
    size: 380,
    Content: later(async () => (await import('./history.tsx')).History),
    command: {
      name: 'toggle-history',
      keywords: 'browsing history visits recently closed clear delete data',
      menu: { in: 'page', at: 60 },
    },
  },
  {
    kind: 'passwords',
    title: 'Passwords',
    icon: KeyRound,
    places: ['right', 'bottom'],
    size: 400,
    Content: later(async () => (await import('./passwords/index.tsx')).Passwords),
    isBrief: true,
    command: {
      name: 'toggle-passwords',
      keywords: 'password manager credentials logins autofill vault security',
      menu: { in: 'page', at: 70 },
    },
  },
  {
    kind: 'inspect',
    title: 'Inspector',
    icon: ChevronsLeftRight,
    places: ['bottom', 'right'],
    size: 320,
    Content: later(async () => (await import('./inspector/index.tsx')).Inspector),
    command: {
      name: 'toggle-inspector',
      keywords: 'devtools developer tools console view source elements debug',
      menu: { in: 'tools', at: 30, label: 'Toggle Inspector' },
    },
  },
  {
    kind: 'sessions',
    title: 'Devices',
    icon: Monitor,
    places: ['right', 'bottom'],
    size: 320,
    Content: later(async () => (await import('./devices/index.tsx')).Devices),
    command: {
      name: 'toggle-sessions',
      keywords: 'sessions docks sync cross-device open here send to',
      menu: { in: 'tools', at: 65 },
    },
  },
  {
    kind: 'chat',
    title: 'Quib Chat',
    places: ['right', 'left'],
    size: DEFAULT_CHAT_PANEL_SIZE,
    Content: later(async () => (await import('./chat.tsx')).Chat),
  },
];

/**
 * Compares the kind exactly and gives undefined for an unknown or missing one, so callers have to
 * check the result. The kind can differ from the title and the command: 'inspect' finds the
 * Inspector, 'inspector' finds nothing, and Devices is found under 'sessions'.
 */
export const panelOf = (kind: string | undefined): PanelRecord | undefined =>
  PANELS.find((panel) => panel.kind === kind);
