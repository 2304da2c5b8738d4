import { isValidElement, type ReactNode } from 'react';
import type { CommandContext } from './command.ts';

export type PaneHandle = { closeAll(): void };

export type MenuRow = {
  id: string;
  label: ReactNode;
  icon?: ReactNode;
  /** A second line. */
  description?: string;
  /** At the row's end: a state in words. */
  value?: string;
  /** At the row's end: a shortcut. */
  accel?: string;
  checked?: boolean;
  disabled?: boolean;
  danger?: boolean;
  accent?: boolean;
  /** Shown on hover; for a disabled row the reason. */
  title?: string;
  /** Rows of a nested menu, or what draws a pane in its place. */
  submenu?: MenuItem[] | ((handle: PaneHandle) => ReactNode);
  /** Handles its own pointer events and never picks the row. */
  control?: ReactNode;
  /** What the left and right keys do on a row with a control. */
  step?: (direction: -1 | 1) => void;
  /** What the control shows, for those who don't see it. */
  spoken?: string;
  /** What choosing it does. */
  run?(context: CommandContext): unknown;
  /** Choosing it leaves the menu open. */
  stays?: boolean;
  /** What would carry it out is still to come. It keeps its place and says so. */
  noService?: boolean;
};
export type MenuHeading = { heading: true; label: ReactNode; value?: string };
export type MenuSeparator = { separator: true };
export type MenuItem = MenuRow | MenuHeading | MenuSeparator;

export const SEPARATOR: MenuSeparator = { separator: true };
export const isSeparator = (item: MenuItem): item is MenuSeparator => 'separator' in item;
export const isHeading = (item: MenuItem): item is MenuHeading => 'heading' in item;

export const NOT_AVAILABLE = 'Not available yet';

export function withoutService({ id, label, icon }: MenuRow): MenuRow {
  return { id, label, icon, disabled: true, value: NOT_AVAILABLE };
}

/** Whether a row would look and do the same: pictures count by their kind, and functions only carry out what the row says. */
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
