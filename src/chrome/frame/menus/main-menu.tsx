import { host } from '#host';
import { SlidersHorizontal, Wrench } from 'lucide-react';
import { type ReactNode, useCallback, useEffect, useRef, useState } from 'react';
import type { MenuInfo } from '../../../shared/records.ts';
import type { Command, MenuPlace, MenuView } from '../../state/command.ts';
import { COMMANDS } from '../../commands/index.ts';
import { brandmarkRef } from '../../state/refs.ts';
import { useDispatch, useStore } from '../../state/store-context.ts';
import { useCommandContext } from '../../state/use-command.ts';
import { Menu, type MenuItem, type MenuRow, sections } from '../../ui/overlay/index.ts';
import { useAdblockStats } from '../../ui/use-adblock-stats.ts';
import { commandRow } from './command-row.tsx';

/** The browser's own application menu. It opens immediately with what is known and fills in the rest. */
export function QuibMenu() {
  const wanted = useStore((state) => state.ui.quibMenu);
  const open = wanted !== false;
  const state = useStore(({ activeTabId, config, themeSource, update, profile, privateWindow, ui }) => ({
    activeTabId,
    config,
    themeSource,
    update,
    profile,
    privateWindow,
    account: ui.account,
    searchQueryUrl: ui.searchQueryUrl,
  }));
  const dispatch = useDispatch();
  const context = useCommandContext();
  const [info, setInfo] = useState<MenuInfo | null>(null);
  const adblock = useAdblockStats(open);
  /** What has changed since the menu opened. The response to the request made then may arrive later with older values. */
  const changed = useRef<Partial<MenuInfo>>({});
  const changeInfo = useCallback((change: Partial<MenuInfo>) => {
    Object.assign(changed.current, change);
    setInfo((now) => now && { ...now, ...change });
  }, []);
  const warm = useWarm();

  useEffect(() => {
    if (!open) return;
    changed.current = {};
    void host.desktop?.ask('menu-info').then((answer) => {
      if (answer) setInfo({ ...answer, ...changed.current });
    });
  }, [open]);

  return (
    <Menu
      open={open}
      openedAt={typeof wanted === 'string' ? wayTo(wanted) : undefined}
      warm={warm}
      anchor={{ kind: 'element', ref: brandmarkRef }}
      width={272}
      side="bottom"
      align="start"
      label="Main menu"
      items={open || warm ? mainMenuItems({ ...state, info, adblock, changeInfo }) : []}
      data-id="quib-menu"
      onPick={(row) => row.run?.(context())}
      onDismiss={() => dispatch({ ui: { quibMenu: false } })}
    />
  );
}

function mainMenuItems(view: MenuView): MenuItem[] {
  const heading: MenuItem = {
    heading: true,
    label: (
      <span className="wordmark">
        quibnet<b aria-hidden>.</b>
      </span>
    ),
    value: view.info ? `v${view.info.version}` : '',
  };
  const rows = (...places: Section[]) =>
    sections(
      ...places.map((place) => PLACED[place].map((command) => menuRow(command, view)).filter((row) => row !== null)),
    );
  const folder = ({ id, label, icon, holds }: Folder): MenuRow => ({ id, label, icon, submenu: rows(...holds) });
  return sections(
    [heading, ...rows('account')],
    rows('window'),
    [...rows('adblock'), folder(SETTINGS)],
    [...rows('page'), folder(TOOLS)],
  );
}

type Section = MenuPlace['in'];
/** A row that holds rarely used rows, so that the others are visible at a glance. */
type Folder = { id: string; label: string; icon: ReactNode; holds: Section[] };
const SETTINGS: Folder = {
  id: 'more-settings',
  label: 'More settings',
  icon: <SlidersHorizontal />,
  holds: ['devices', 'services'],
};
const TOOLS: Folder = { id: 'more-tools', label: 'More tools', icon: <Wrench />, holds: ['tools'] };

/** Each section's commands, in order. */
const PLACED = Object.groupBy(
  COMMANDS.filter(({ menu }) => menu).toSorted((a, b) => a.menu!.at - b.menu!.at),
  ({ menu }) => menu!.in,
) as Record<Section, Command[]>;

/** The rows to open one after another to reach a command's row. */
function wayTo(name: string): string[] {
  const folder = [SETTINGS, TOOLS].find(({ holds }) =>
    holds.some((place) => PLACED[place].some((command) => command.name === name)),
  );
  return folder ? [folder.id, name] : [name];
}

function menuRow(command: Command, view: MenuView): MenuRow | null {
  const { label, row } = command.menu ?? {};
  const own = row ? row(view) : {};
  if (!own) return null;
  const reason = command.unless?.(view);
  return commandRow(command.name, {
    ...(label && { label }),
    ...own,
    ...(reason && { disabled: true, title: reason }),
  });
}

/** True once the window has had time for more important startup work. */
function useWarm(): boolean {
  const [warm, setWarm] = useState(false);
  useEffect(() => {
    let idle = 0;
    const timer = setTimeout(() => {
      idle = requestIdleCallback(() => setWarm(true));
    }, 3000);
    return () => {
      clearTimeout(timer);
      cancelIdleCallback(idle);
    };
  }, []);
  return warm;
}
