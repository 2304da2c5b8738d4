/** New ids of tabs, apps and groups: "t1", "a1", "g1" and so on. */
import type { ChromeTab, DockApp, TabGroup } from '../../shared/records.ts';

type Kind = 't' | 'a' | 'g';

const last: Record<Kind, number> = { t: 0, a: 0, g: 0 };
let suffix = '';

export const nextId = (kind: Kind): string => `${kind}${++last[kind]}${suffix}`;

/**
 * Raises the counters to the numbers already in use. Other IDs don't count: neither "t-external" nor the random ones of tabs from
 * elsewhere, whose digits can exceed what a number holds.
 */
export function primeIds(
  tabs: Pick<ChromeTab, 'id'>[],
  apps: Pick<DockApp, 'id'>[],
  groups: Pick<TabGroup, 'id'>[] = [],
): void {
  const lists: [Kind, { id: string }[]][] = [
    ['t', tabs],
    ['a', apps],
    ['g', groups],
  ];
  for (const [kind, list] of lists) {
    for (const { id } of list) last[kind] = Math.max(last[kind], Number(/^.(\d{1,9})(?!\w)/.exec(id)?.[1] ?? 0));
  }
}

/**
 * Two windows of one identity count from the same dock and could give two new tabs the same ID at the same moment, so that one replaces the
 * other. Only the first one uses plain numbers; the others add a suffix.
 */
export function markIds(isFirst: boolean): void {
  suffix = isFirst ? '' : suffix || `-${Math.random().toString(36).slice(2, 6)}`;
}
