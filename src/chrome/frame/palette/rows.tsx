import { Compass, CornerDownLeft, Eye, Layers, type LucideIcon, PanelLeft, Search, SunMoon, User, Wrench } from 'lucide-react';
import { memo, type MouseEvent, useEffect, useRef } from 'react';
import { appTile } from '../../ui/app-tile.ts';
import { elideMiddle, prettyUrl } from '../../ui/omni.ts';
import { TileIcon } from '../../ui/tile-icon.tsx';
import { cmdKActionLabel } from './results.ts';
import { isDead, type PaletteRow, rowTarget } from './use-rows.ts';

export const LIST_ID = 'cmdk-results';
export const rowId = (index: number) => `cmdk-result-${index}`;

const GROUP_GLYPHS: Record<string, LucideIcon> = {
  Tabs: Layers, Navigation: Compass, Layout: PanelLeft, Appearance: SunMoon, Tools: Wrench, View: Eye, Account: User,
};

type RowsProps = { rows: PaletteRow[]; highlighted: number; onPick(row: PaletteRow, event: MouseEvent): void };

export function PaletteRows({ rows, highlighted, onPick }: RowsProps) {
  const list = useRef<HTMLDivElement>(null);
  useEffect(() => { list.current?.children[highlighted]?.scrollIntoView({ block: 'nearest' }); }, [highlighted]);
  return (
    <div ref={list} className="cmdk-list scrolls" role="listbox" id={LIST_ID} aria-label="Omnibox results">
      {rows.map((row, index) => <Row key={row.id} row={row} index={index} selected={index === highlighted} onPick={onPick} />)}
    </div>
  );
}

const Row = memo(function Row({ row, index, selected, onPick }: { row: PaletteRow; index: number; selected: boolean; onPick: RowsProps['onPick'] }) {
  return (
    // biome-ignore lint/a11y/useFocusableInteractive: the input keeps the focus and names the chosen row
    <div
      className="cmdk-row" role="option" id={rowId(index)} aria-selected={selected} aria-disabled={isDead(row)}
      aria-label={`${row.title}. ${row.group}. ${cmdKActionLabel(rowTarget(row))}`}
      onMouseDown={(event) => { if (event.button !== 2) onPick(row, event); }}
    >
      <RowIcon row={row} />
      <span className="cut" dir="auto">{row.title}</span>
      {row.kind === 'local' ? <span className="cut cmdk-address" dir="ltr" data-address={prettyUrl(row.result.url)} /> : null}
      {' '}
      <span className="cmdk-group">{row.group}</span>
    </div>
  );
});

function RowIcon({ row }: { row: PaletteRow }) {
  if (row.kind === 'local') return <TileIcon icon={row.result.icon} tile={appTile(row.result.url)} letterSize={10} className="tiny" />;
  const Glyph = row.kind === 'remote' ? Search : (GROUP_GLYPHS[row.action.group] ?? Wrench);
  return <Glyph className="cmdk-glyph" size={15} aria-hidden />;
}

/** Stands for the list when nothing matches. */
export function OpenHint({ text }: { text: string }) {
  return (
    <div className="cmdk-row hint" data-tip={text.trim()}>
      <CornerDownLeft className="cmdk-glyph" size={15} aria-hidden />
      <span className="cut">Press Enter to open “{elideMiddle(prettyUrl(text), 44)}”</span>
      <span className="cmdk-group">⌘/Ctrl/Alt ↵ new tab</span>
    </div>
  );
}
