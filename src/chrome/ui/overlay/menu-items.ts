import type { ReactNode } from 'react';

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
};
export type MenuHeading = { heading: true; label: ReactNode; value?: string };
export type MenuSeparator = { separator: true };
export type MenuItem = MenuRow | MenuHeading | MenuSeparator;

export const SEPARATOR: MenuSeparator = { separator: true };
export const isSeparator = (item: MenuItem): item is MenuSeparator => 'separator' in item;
export const isHeading = (item: MenuItem): item is MenuHeading => 'heading' in item;

/** Sections of rows joined by separators; empty sections leave no trace. */
export function sections(...groups: MenuItem[][]): MenuItem[] {
  return groups.filter((group) => group.length > 0).flatMap((group, index) => (index ? [SEPARATOR, ...group] : group));
}
