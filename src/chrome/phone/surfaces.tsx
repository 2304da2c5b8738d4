/** Menus and dialogs as a phone shows them: each one is a sheet, with rows made for fingers. */
import { Check, ChevronRight, X } from 'lucide-react';
import { type ComponentProps, type ReactNode, useState } from 'react';
import { isHeading, isSeparator, type MenuItem, type MenuRow } from '../state/menu-items.ts';
import { tap } from '../ui/tap.ts';
import type { Dialog as DesktopDialog } from '../ui/overlay/dialog.tsx';
import type { Menu as DesktopMenu, PaneItem as DesktopPaneItem } from '../ui/overlay/menu.tsx';
import type { Overlay as DesktopOverlay } from '../ui/overlay/overlay.tsx';
import { MobileSheet } from './sheet.tsx';

/**
 * Takes the props of the desktop's dialogs, menus and overlays but draws each as a MobileSheet. Of
 * the props that the sheet-based ones don't name, only data-id is used. A menu draws its rows
 * recursively: a submenu unfolds in place below its row, and the same pick and closeAll are handed
 * down, so a nested pick ends the menu just as a top one does.
 */
export function Dialog({ title, icon, onClose, hideHeader, children, ...rest }: ComponentProps<typeof DesktopDialog>) {
  const close = (
    <button type="button" className="icon-button mm-close" aria-label="Close" {...tap(onClose)}>
      <X size={17} />
    </button>
  );
  return (
    <MobileSheet label={title} onClose={onClose} data-id={rest['data-id'] ?? 'dialog'}>
      <header className={`mm-head ${hideHeader ? 'bare' : ''}`}>
        {icon}
        <span className="cut">{hideHeader ? null : title}</span>
        {close}
      </header>
      {children}
    </MobileSheet>
  );
}

export const Question = ({ children }: { children?: ReactNode }) => <p>{children}</p>;

export function Overlay({ open, label, onDismiss, children, ...rest }: ComponentProps<typeof DesktopOverlay>) {
  // Nothing is mounted while closed, so the sheet's effects, which move the focus in and give it
  // back, run at each opening and closing.
  if (!open) return null;
  return (
    <MobileSheet label={label} onClose={onDismiss} data-id={rest['data-id']}>
      {children}
    </MobileSheet>
  );
}

export function Menu({ open, label = 'Menu', items, onPick, onDismiss, ...rest }: ComponentProps<typeof DesktopMenu>) {
  if (!open) return null;
  // The pick is reported before the dismissal. A row with `stays` leaves the menu open.
  const pick = (row: MenuRow) => {
    onPick(row);
    if (!row.stays) onDismiss('select');
  };
  // The backdrop, the grip and the Escape key all come through onClose and so count as 'outside';
  // 'escape' is reported when a submenu's own content calls closeAll.
  return (
    <MobileSheet role="menu" label={label} onClose={() => onDismiss('outside')} data-id={rest['data-id']}>
      <Rows items={items} pick={pick} closeAll={() => onDismiss('escape')} />
    </MobileSheet>
  );
}

type RowsProps = { items: MenuItem[]; within?: boolean; pick(row: MenuRow): void; closeAll(): void };

/**
 * The index keeps keys distinct for items without an id. It also means that a row which moves to
 * another place gets a new key and starts folded.
 */
const Rows = ({ items, ...rest }: RowsProps) =>
  items.map((item, index) => <Row key={`${'id' in item ? item.id : ''}-${index}`} item={item} {...rest} />);

function Row({ item, within = false, pick, closeAll }: { item: MenuItem } & Omit<RowsProps, 'items'>) {
  // Stands before the early returns because React needs the same hooks in each render.
  const [open, setOpen] = useState(false);
  if (isSeparator(item)) return <div className="mm-rule" />;
  if (isHeading(item)) return <div className="mm-head">{item.label}</div>;
  const { submenu } = item;
  // A row with a submenu only folds and unfolds; it is never picked itself. A submenu given as a
  // function draws its own content, while a list becomes further rows without icons. `checked` has
  // three cases: undefined makes a plain item, false a checkbox without a tick, true one with a
  // tick.
  return (
    <>
      {/* biome-ignore lint/a11y/useAriaPropsSupportedByRole: it has one when it can be checked */}
      <button
        type="button"
        role={item.checked === undefined ? 'menuitem' : 'menuitemcheckbox'}
        aria-checked={item.checked}
        aria-expanded={submenu ? open : undefined}
        className={`mm-row ${within ? 'within' : ''} ${item.danger ? 'danger' : ''}`}
        disabled={item.disabled}
        data-id={item.id}
        {...tap(() => (submenu ? setOpen(!open) : pick(item)))}
      >
        {within ? null : <span className="mm-icon">{item.icon}</span>}
        <span className="mm-text">
          <span className="cut">{item.label}</span>
          {item.description || (item.disabled && item.title) ? <small>{item.description || item.title}</small> : null}
        </span>
        {item.value ? <span className="mm-value cut">{item.value}</span> : null}
        {item.checked ? <Check className="mm-tick" size={16} aria-hidden /> : null}
        {submenu ? <ChevronRight className="mm-chevron" size={16} aria-hidden /> : null}
      </button>
      {submenu && open ? (
        typeof submenu === 'function' ? (
          submenu({ closeAll })
        ) : (
          <Rows items={submenu} within pick={pick} closeAll={closeAll} />
        )
      ) : null}
    </>
  );
}

/**
 * The order of the props matters: those in `rest` can replace the role and aria-checked above
 * them, but not the class and the tap handlers below.
 */
export const PaneItem = ({ className = '', checked, onPick, ...rest }: ComponentProps<typeof DesktopPaneItem>) => (
  // biome-ignore lint/a11y/useAriaPropsSupportedByRole: it has one when it can be checked
  <button
    type="button"
    role={checked === undefined ? 'menuitem' : 'menuitemcheckbox'}
    aria-checked={checked}
    {...rest}
    className={`mm-row within ${className}`}
    {...tap(onPick)}
  />
);

/** Phones have no tooltips, since a finger can't hover. */
export const TooltipHost = (): ReactNode => null;
