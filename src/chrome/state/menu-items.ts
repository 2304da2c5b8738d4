import { isValidElement } from 'react';
import type { MenuHeading, MenuItem, MenuSeparator } from './types.ts';

export type { MenuHeading, MenuItem, MenuRow, MenuSeparator, PaneHandle } from './types.ts';

export const SEPARATOR: MenuSeparator = { separator: true };
export const isSeparator = (item: MenuItem): item is MenuSeparator => 'separator' in item;
export const isHeading = (item: MenuItem): item is MenuHeading => 'heading' in item;

/** Whether a row would look and do the same. Icons are compared by kind; functions only carry out what the row says. */
export function sameItem(a: MenuItem, b: MenuItem): boolean {
  const keys = Object.keys(a) as (keyof MenuItem)[];
  return keys.length === Object.keys(b).length && keys.every((key) => sameValue(key, a[key], b[key]));
}

function sameValue(key: string, a: unknown, b: unknown): boolean {
  if (Object.is(a, b)) return true;
  if (typeof a === 'function' && typeof b === 'function') return true;
  if (Array.isArray(a) && Array.isArray(b))
    return a.length === b.length && a.every((item, index) => sameItem(item, b[index]));
  return key === 'icon' && isValidElement(a) && isValidElement(b) && a.type === b.type && a.type !== 'span';
}

/** Sections of rows joined by separators; empty sections leave no trace. */
export function sections(...groups: MenuItem[][]): MenuItem[] {
  return groups.filter((group) => group.length > 0).flatMap((group, index) => (index ? [SEPARATOR, ...group] : group));
}
