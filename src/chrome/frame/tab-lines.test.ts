/*
 * Checks the geometry of the tab list without a document: sections and lines are built from a few
 * plain rows, and drops are tested at points computed from the lines themselves. Because positions
 * are taken from each line's middle, the tests don't depend on exact heights. The last test feeds
 * a drop target back in as a drag, to show that the gap doesn't move by itself.
 */
import { expect, test } from 'vitest';
import type { SectionMode } from '../../shared/records.ts';
import { dropAt, SLOT, tabLines, tabSections } from './tab-lines.ts';

/**
 * The second group has the lower order, so its section comes first.
 */
const groups = [
  { id: 'g1', title: 'One', order: 1 },
  { id: 'g2', title: 'Two', order: 0 },
];
const row = (id: string, group: string | null = null, cls: '' | 'exit' = '') => ({ item: { id, group }, cls });
/**
 * Tabs of different sections are mixed on purpose: c and e are ungrouped, with a tab of g2 between
 * them.
 */
const rows = [row('a', 'g1'), row('b', 'g1'), row('c'), row('d', 'g2'), row('e')];

const linesOf = ({
  mode = 'large' as SectionMode,
  collapsed = [] as string[],
  drag = null as Parameters<typeof tabSections>[0]['drag'],
} = {}) => tabLines(tabSections({ rows, groups, collapsed: (key) => collapsed.includes(key), mode: () => mode, drag }));
const middle = (lines: ReturnType<typeof linesOf>, key: string) => {
  const line = lines.find((entry) => entry.key === key)!;
  return line.top + line.height / 2;
};

test('sections follow the order of the groups, and collapsed ones show only their header', () => {
  expect(linesOf({ collapsed: ['g1'] }).map(({ key }) => key)).toEqual([
    'head:g2',
    'tab:d',
    'new:g2',
    'head:g1',
    'head:ungrouped',
    'tab:c',
    'tab:e',
    'new:ungrouped',
  ]);
});

// The number is an offset in pixels from the line's middle. Below b the target names c, a tab of
// the next section, yet the group stays g1; tabSections then puts the slot at the end of g1.
test.each([
  ['the upper half of a row', 'tab:b', -4, { group: 'g1', beforeId: 'b' }],
  ['the lower half of a row', 'tab:a', 4, { group: 'g1', beforeId: 'b' }],
  ["the lower half of a section's last row stays in the section", 'tab:b', 4, { group: 'g1', beforeId: 'c' }],
  ['a header', 'head:g2', 0, { group: 'g2', beforeId: null }],
  ['the header of the ungrouped tabs', 'head:ungrouped', 0, { group: null, beforeId: null }],
  ['the "New tab" of a group', 'new:g1', 0, { group: 'g1', beforeId: null }],
  ['below everything', 'new:ungrouped', 0, { group: null, beforeId: null }],
])('a drop on %s', (_, key, by, target) => {
  // No row has the id x, so no line is skipped as the dragged one.
  const lines = linesOf();
  expect(dropAt(lines, 'x', 0.5, middle(lines, key) + by).target).toEqual(target);
});

test('the drop gap stays put while the pointer does not move, in rows and in tiles', () => {
  for (const mode of ['large', 'icons'] as const) {
    const first = linesOf({ mode });
    // A point in b's upper half, or in the first line of tiles in g1. At 0.2 across the tiles it
    // also falls before b, so both modes expect the same order.
    const y = middle(first, mode === 'large' ? 'tab:b' : 'tiles:g1:0') - 4;
    const { target } = dropAt(first, 'e', 0.2, y);
    const shown = linesOf({ mode, drag: { tabId: 'e', target } });
    // The dragged e is gone from its own section and the slot stands before b.
    expect(shown.flatMap((line) => (line.kind === 'tabs' ? line.ids : []))).toEqual(['d', 'a', SLOT, 'b', 'c']);
    expect(dropAt(shown, 'e', 0.2, y).target).toEqual(target);
  }
  // Dragging a group's only tab leaves just the slot, with no tab after it to name.
  const empty = linesOf({ drag: { tabId: 'd', target: { group: 'g2', beforeId: null } } });
  expect(dropAt(empty, 'd', 0.5, middle(empty, `tab:${SLOT}`)).target).toEqual({ group: 'g2', beforeId: null });
});
