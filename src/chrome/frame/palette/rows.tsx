import {
  Compass,
  CornerDownLeft,
  Eye,
  Layers,
  type LucideIcon,
  PanelLeft,
  Search,
  SunMoon,
  User,
  Wrench,
} from 'lucide-react';
import { memo, type MouseEvent, useEffect, useRef, useState } from 'react';
import { appTile } from '../../ui/app-tile.ts';
import { isMac } from '../../ui/keys.ts';
import { elideMiddle, prettyUrl } from '../../ui/omni.ts';
import { TileIcon } from '../../ui/tile-icon.tsx';
import { cmdKActionLabel } from './results.ts';
import { type PaletteRow, rowTarget } from './use-rows.ts';

export const LIST_ID = 'cmdk-results';
export const rowId = (index: number) => `cmdk-result-${index}`;

const GROUP_GLYPHS: Record<string, LucideIcon> = {
  Tabs: Layers,
  Navigation: Compass,
  Layout: PanelLeft,
  Appearance: SunMoon,
  Tools: Wrench,
  View: Eye,
  Account: User,
};

type RowsProps = { rows: PaletteRow[]; highlighted: number; onPick(row: PaletteRow, event: MouseEvent): void };

/** How many rows are drawn at first: more than fit in the box. */
const FIRST_ROWS = 20;

export function PaletteRows({ rows, highlighted, onPick }: RowsProps) {
  const list = useRef<HTMLDivElement>(null);
  /**
   * Whether all rows are drawn. Most lists are only seen from the top, and each key may bring a new one, so the rest is drawn once the user
   * goes there.
   */
  const [whole, setWhole] = useState(false);
  if (highlighted >= 0 && !whole) setWhole(true);
  useEffect(() => {
    list.current?.children[highlighted]?.scrollIntoView({ block: 'nearest' });
  }, [highlighted]);
  const press = (event: MouseEvent) => {
    const row = rows[[...event.currentTarget.children].findIndex((element) => element.contains(event.target as Node))];
    if (row && event.button !== 2) onPick(row, event);
  };
  return (
    // biome-ignore lint/a11y/useFocusableInteractive: the input keeps the focus and names the chosen row
    <div
      ref={list}
      className="cmdk-list scrolls"
      role="listbox"
      id={LIST_ID}
      aria-label="Omnibox results"
      onMouseDown={press}
      onScroll={() => setWhole(true)}
    >
      {(whole ? rows : rows.slice(0, FIRST_ROWS)).map((row, index) => (
        <Row key={row.id} row={row} index={index} selected={index === highlighted} />
      ))}
    </div>
  );
}

const Row = memo(function Row({ row, index, selected }: { row: PaletteRow; index: number; selected: boolean }) {
  return (
    // biome-ignore lint/a11y/useFocusableInteractive: the input keeps the focus and names the chosen row
    <div
      className="cmdk-row"
      role="option"
      id={rowId(index)}
      aria-selected={selected}
      aria-label={`${row.title}. ${row.group}. ${cmdKActionLabel(rowTarget(row))}`}
    >
      <RowIcon row={row} />
      <span className="cut" dir="auto">
        {row.title}
      </span>
      {row.kind === 'local' ? (
        <span className="cut cmdk-address" dir="ltr" data-address={prettyUrl(row.result.url)} />
      ) : null}{' '}
      <span className="cmdk-group">{row.group}</span>
    </div>
  );
});

function RowIcon({ row }: { row: PaletteRow }) {
  if (row.kind === 'local')
    return <TileIcon icon={row.result.icon} tile={appTile(row.result.url)} letterSize={10} className="tiny" />;
  const Glyph = row.kind === 'remote' ? Search : (GROUP_GLYPHS[row.action.palette?.group ?? ''] ?? Wrench);
  return <Glyph className="cmdk-glyph" size={15} aria-hidden />;
}

/** Replaces the list when nothing matches. */
export function OpenHint({ text }: { text: string }) {
  return (
    <div className="cmdk-row hint" data-tip={text.trim()}>
      <CornerDownLeft className="cmdk-glyph" size={15} aria-hidden />
      <span className="cut">Press Enter to open “{elideMiddle(prettyUrl(text), 44)}”</span>
      <span className="cmdk-group">{isMac ? '⌥' : 'Alt+'}Enter new tab</span>
    </div>
  );
}
