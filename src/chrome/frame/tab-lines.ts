/**
 * The tab list as lines of known height. So only the visible lines are drawn, even among thousands, a drag finds its place without
 * asking the document, and rows glide when others come and go.
 */
import { UNGROUPED_SECTION } from '../../shared/chrome-config.ts';
import type { ChromeTab, SectionMode, TabGroup } from '../../shared/records.ts';
import { sectionsInOrder } from '../state/tab-order.ts';
import { type DropTarget, dropTargetAt } from '../ui/drag.ts';
import type { TransitionRow } from '../ui/transitions.tsx';

/** An ID that marks where the dragged tab would land. */
export const SLOT = '';
/**
 * Tiles in a full line. Both the cutting into lines and the column under the pointer depend on it.
 */
export const TILE_COLUMNS = 4;

/**
 * Pixels. TabList sets each line's height from these, and drops are found by the same numbers, so
 * drawing and hit testing agree. The gap is space between sections and not a line.
 */
const HEIGHTS = { head: 24, large: 42, small: 30, icons: 74, new: 30, gap: 12 };

export type TabSection = {
  /** A group's id, or "ungrouped". */
  key: string;
  /**
   * Null for the ungrouped tabs.
   */
  group: TabGroup | null;
  mode: SectionMode;
  collapsed: boolean;
  /** Tab ids in order; an empty one is the slot. */
  members: string[];
  /**
   * Tabs on their way out are still among the members, so counts and tiles have to leave them out.
   */
  exiting: ReadonlySet<string>;
  entering: ReadonlySet<string>;
};

/**
 * The top is measured from the start of the list.
 */
type LinePlace = { key: string; section: TabSection; top: number; height: number };
/**
 * One id for a row, up to four for a line of tiles.
 */
export type TabsLine = LinePlace & { kind: 'tabs'; ids: string[]; exiting: boolean };
export type Line = (LinePlace & { kind: 'head' }) | (LinePlace & { kind: 'new' }) | TabsLine;

type Member = Pick<ChromeTab, 'id' | 'group' | 'savedUrl'>;
export type SectionOptions = {
  rows: TransitionRow<Member>[];
  groups: TabGroup[];
  collapsed(key: string): boolean;
  mode(key: string): SectionMode;
  drag: { tabId: string; target: DropTarget | null } | null;
};

/**
 * Sorts the rows into sections in two passes: first the members of each key are gathered in row
 * order, then each section is made in display order and the slot is put in where the drag points.
 */
export function tabSections({ rows, groups, collapsed, mode, drag }: SectionOptions): TabSection[] {
  const byKey = new Map<string, Pick<TabSection, 'members'> & { exiting: Set<string>; entering: Set<string> }>();
  for (const { item, cls } of rows) {
    // The slot takes the dragged tab's place, so it mustn't be listed as well.
    if (item.id === drag?.tabId) continue;
    const key = item.group ?? UNGROUPED_SECTION;
    let section = byKey.get(key);
    if (!section) byKey.set(key, (section = emptySection()));
    section.members.push(item.id);
    if (cls === 'exit') section.exiting.add(item.id);
    if (cls === 'enter') section.entering.add(item.id);
  }
  const sectionFor = (key: string, group: TabGroup | null): TabSection => {
    const { members, exiting, entering } = byKey.get(key) ?? emptySection();
    const target = drag?.target;
    if (target && (target.group ?? UNGROUPED_SECTION) === key) {
      // Both null and a tab of another section give -1, which means the end. With members a and b
      // and a target before c, the slot goes in at index 2.
      const at = target.beforeId === null ? -1 : members.indexOf(target.beforeId);
      members.splice(at < 0 ? members.length : at, 0, SLOT);
    }
    return { key, group, mode: mode(key), collapsed: collapsed(key), members, exiting, entering };
  };
  const items = rows.map(({ item }) => item);
  return sectionsInOrder(groups, items).map((group) => sectionFor(group?.id ?? UNGROUPED_SECTION, group));
}

/**
 * Must be new each time, since members are pushed and the slot is spliced into these arrays.
 */
const emptySection = () => ({ members: [] as string[], exiting: new Set<string>(), entering: new Set<string>() });

/**
 * Stacks the sections from the top. A first section with two large rows has its head at 0, rows at
 * 24 and 66 and "New tab" at 108; the next head follows at 150, after the gap. A collapsed section
 * adds only its head.
 */
export function tabLines(sections: TabSection[]): Line[] {
  const lines: Line[] = [];
  let top = 0;
  const add = (line: DistributiveOmit<Line, 'top'>) => {
    lines.push({ ...line, top } as Line);
    top += line.height;
  };
  for (const section of sections) {
    if (lines.length > 0) top += HEIGHTS.gap;
    add({ kind: 'head', key: `head:${section.key}`, section, height: HEIGHTS.head });
    if (section.collapsed) continue;
    const { members, exiting, mode } = section;
    if (mode === 'icons') {
      // Tiles share a line, so one that leaves is dropped at once and the others close up.
      const staying = members.filter((id) => !exiting.has(id));
      // Six tiles make lines of four and two, with keys ending in 0 and 4. Without tiles there is
      // no line.
      for (let index = 0; index < staying.length; index += TILE_COLUMNS) {
        add({
          kind: 'tabs',
          key: `tiles:${section.key}:${index}`,
          section,
          ids: staying.slice(index, index + TILE_COLUMNS),
          exiting: false,
          height: HEIGHTS.icons,
        });
      }
    } else {
      for (const id of members) {
        // A leaving row keeps its line for the exit but takes no height, so the rows below can
        // already move up.
        const leaves = exiting.has(id);
        add({
          kind: 'tabs',
          key: `tab:${id}`,
          section,
          ids: [id],
          exiting: leaves,
          height: leaves ? 0 : HEIGHTS[mode],
        });
      }
    }
    add({ kind: 'new', key: `new:${section.key}`, section, height: HEIGHTS.new });
  }
  return lines;
}

/**
 * Omit on a union keeps only the fields that its members share. Applied to each member in turn, it
 * keeps ids on the tabs line.
 */
type DistributiveOmit<T, K extends PropertyKey> = T extends unknown ? Omit<T, K> : never;

export const linesHeight = (lines: Line[]): number => {
  const last = lines.at(-1);
  return last ? last.top + last.height : 0;
};

/**
 * The head is set only when the pointer is on a section's header.
 */
export type Drop = { target: DropTarget; head: TabSection | null };

/** Where the dragged tab would land if dropped at this point of the list; `x` runs from 0 to 1 across its width. */
export function dropAt(lines: Line[], dragged: string, x: number, y: number): Drop {
  // Both edges count, so on a shared border the upper line wins. In the gap between sections
  // nothing is found and the rows decide.
  const under = lines.find((line) => y >= line.top && y <= line.top + line.height);
  if (under?.kind === 'head') return { target: { group: groupOf(under), beforeId: null }, head: under.section };
  // Each group ends with its "New tab" row, the only one in an empty group.
  if (under?.kind === 'new') return { target: { group: groupOf(under), beforeId: null }, head: null };
  if (under?.kind === 'tabs' && under.section.mode === 'icons')
    return { target: besideTile(lines, under, dragged, x), head: null };
  // The slot isn't a tab, so the answer is the next real tab after it. This keeps the target
  // unchanged while the pointer rests on the gap.
  if (under?.kind === 'tabs' && under.ids[0] === SLOT)
    return { target: besideTile(lines, under, dragged, 0), head: null };
  // Leaving rows have no height and are passed over. A line of tiles is represented by its first
  // tile that is neither the slot nor the dragged tab.
  const rows = lines.flatMap((line) =>
    line.kind === 'tabs' && line.height > 0
      ? line.ids
          .filter((id) => id !== SLOT && id !== dragged)
          .slice(0, 1)
          .map((id) => ({ id, group: groupOf(line), top: line.top, bottom: line.top + line.height }))
      : [],
  );
  return { target: dropTargetAt(rows, y), head: null };
}

function besideTile(lines: Line[], line: TabsLine, dragged: string, x: number): DropTarget {
  // Adding a half puts the border at the middle of a tile: 0.1 gives column 0, before the first
  // tile, and 0.2 gives column 1, before the second.
  const column = Math.floor(x * TILE_COLUMNS + 0.5);
  // Compared by identity, so the lines must come from the same call of tabLines as the one under
  // the pointer.
  const members = lines.flatMap((other) => (other.kind === 'tabs' && other.section === line.section ? other.ids : []));
  const from = members.indexOf(line.ids[0] ?? '') + Math.max(0, column);
  // The search skips the slot and the dragged tab. Past the last tile it finds nothing, and null
  // means the end of the section.
  return { group: groupOf(line), beforeId: members.slice(from).find((id) => id !== SLOT && id !== dragged) ?? null };
}

const groupOf = (line: Line) => line.section.group?.id ?? null;
