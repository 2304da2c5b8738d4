import { Menu as Base } from '@base-ui/react/menu';
import { Check, ChevronDown, ChevronRight, ChevronUp } from 'lucide-react';
import { type KeyboardEvent, memo, type ReactNode, type RefObject, useEffect, useLayoutEffect, useRef } from 'react';
import { passedOn } from '../../../shared/page-key.ts';
import { sharedTime } from '../../../shared/press-time.ts';
import { isHeading, isSeparator, type MenuItem, type MenuRow, sameItem } from '../../state/menu-items.ts';
import { navRef } from '../../state/refs.ts';
import { keepAim } from './aim.ts';
import { type Align, type Anchor, type Side, useAnchor } from './anchor.ts';
import { isSecondPress, openedByKeyboard, useFocusReturn, useHoldKeyboard, watchModality } from './focus.ts';
import { useSurfaceStyle } from './style.tsx';
import './overlay.css';

export type DismissReason = 'select' | 'outside' | 'escape' | 'focus';

type MenuProps = {
  open: boolean;
  anchor: Anchor;
  items: MenuItem[];
  /** Minimum width; long rows make the menu wider. */
  width?: number;
  side?: Side;
  align?: Align;
  offset?: number;
  label?: string;
  /** True if the menu opened under a finger that is still down. Lifting that finger picks nothing and closes nothing. */
  touchArming?: boolean;
  /** Where the user has pressed before the menu was drawn. The press counts as if it had been made now. */
  pressedAt?: { x: number; y: number } | undefined;
  /** The rows whose submenus open with this menu, each within the previous one's. */
  openedAt?: string[] | undefined;
  /** Whether the menu highlights its first row. The menu detects this itself, except after a press in a visited page. */
  byKeyboard?: boolean;
  /** Keeps the closed menu rendered, so that a long one opens instantly. */
  warm?: boolean;
  onPick(row: MenuRow): void;
  /** Called when the menu should close. After a pick, the reason is "select", unless the row keeps the menu open. */
  onDismiss(reason: DismissReason): void;
  'data-id'?: string;
};

export function Menu(props: MenuProps) {
  const {
    open,
    anchor,
    items,
    width = 220,
    side = 'bottom',
    align = 'start',
    offset = 4,
    label = 'Menu',
    touchArming = false,
    byKeyboard,
    pressedAt,
    openedAt: way,
    warm = false,
    onPick,
    onDismiss,
  } = props;
  const openedAt = way?.join(' ');
  const returnFocus = useFocusReturn(open);
  const target = useAnchor(anchor);
  const armed = useArming(open, touchArming);
  const popup = useRef<HTMLDivElement>(null);
  useFirstRow(open, popup, byKeyboard);
  useHoldKeyboard(open, popup);
  useEffect(keepAim, []);
  useEffect(() => {
    if (!open || !openedAt) return;
    const way = openedAt.split(' ');
    let frame = requestAnimationFrame(function next() {
      const row = document.querySelector<HTMLElement>(`.menu-layer [data-id="${way[0]}"]`);
      if (row) {
        row.click();
        way.shift();
      }
      if (way.length > 0) frame = requestAnimationFrame(next); // the row's submenu is drawn a moment later
    });
    return () => cancelAnimationFrame(frame);
  }, [open, openedAt]);

  useEffect(() => {
    if (!open || !pressedAt) return;
    const frame = requestAnimationFrame(() => {
      const pressed = document.elementFromPoint(pressedAt.x, pressedAt.y);
      pressed?.closest<HTMLElement>('.menu-row')?.click();
      if (!pressed?.closest('.menu')) latest.current.onDismiss('outside');
    });
    return () => cancelAnimationFrame(frame);
  }, [open, pressedAt]);

  const passOn = useKeysAfterEscape(open);

  // Rows keep the functions they were rendered with, so these must call the latest ones.
  const latest = useRef({ onPick, onDismiss });
  useLayoutEffect(() => {
    latest.current = { onPick, onDismiss };
  });
  const pick = (row: MenuRow) => {
    if (!armed.current) return;
    latest.current.onPick(row);
    if (!row.stays) latest.current.onDismiss('select');
  };
  return (
    <Base.Root
      open={open}
      modal={false}
      onOpenChange={(next, details) => {
        if (next || !armed.current) return;
        const reason = reasonOf(details.reason);
        if (reason === 'outside' && isSecondPress()) return;
        if (reason === 'escape') passOn.begin();
        onDismiss(reason);
      }}
    >
      <Base.Portal keepMounted={warm} className="menu-portal">
        <Base.Backdrop
          className="ov-catch"
          data-overlay-backdrop=""
          onContextMenu={(event) => event.preventDefault()}
        />
        <Base.Positioner
          className="ov-layer menu-layer"
          data-overlay-layer=""
          anchor={target}
          positionMethod="fixed"
          side={side}
          align={align}
          sideOffset={anchor.kind === 'element' ? offset : 0}
          collisionPadding={8}
        >
          <Base.Popup
            ref={popup}
            className={`menu scrolls ${bare(items)}`}
            data-id={props['data-id']}
            aria-label={label}
            style={{ ...useSurfaceStyle('menu'), minWidth: width }}
            finalFocus={returnFocus}
            onContextMenu={(event) => event.preventDefault()}
            onKeyDown={(event) => {
              if (passOn.take(event)) return;
              if (event.key !== 'Tab' || event.target instanceof HTMLInputElement) return;
              event.preventDefault(); // otherwise, focus would move away while the menu stays open
              latest.current.onDismiss('escape');
            }}
          >
            <More up />
            <Rows items={items} pick={pick} closeAll={() => latest.current.onDismiss('escape')} />
            <More />
          </Base.Popup>
        </Base.Positioner>
      </Base.Portal>
    </Base.Root>
  );
}

type PaneItemProps = {
  className?: string;
  disabled?: boolean;
  /** Only for a row that can be on or off. */
  checked?: boolean;
  children: ReactNode;
  onPick(): void;
  'data-id'?: string;
  'data-tip'?: string;
  'aria-label'?: string;
};

/** A row inside a pane that acts without closing the menu; the arrow keys reach it like any other row. */
export function PaneItem({ className = '', checked, onPick, ...rest }: PaneItemProps) {
  const common = { ...rest, closeOnClick: false, className: `menu-row ${className}` };
  if (checked === undefined) return <Base.Item {...common} onClick={onPick} />;
  return (
    <Base.CheckboxItem
      {...common}
      checked={checked}
      onClick={({ detail }) => {
        if (detail === 0 || !isSecondPress()) onPick();
      }}
    />
  );
}

/** Marks an end of the menu beyond which there are more rows. */
const More = ({ up = false }: { up?: boolean }) => (
  <div className={`menu-more ${up ? 'up' : ''}`} aria-hidden>
    {up ? <ChevronUp size={13} /> : <ChevronDown size={13} />}
  </div>
);

const bare = (items: MenuItem[] = []): string => (items.some((item) => 'icon' in item && item.icon) ? '' : 'bare');

type RowsProps = { items: MenuItem[]; pick(row: MenuRow): void; closeAll(): void };

function Rows({ items, pick, closeAll }: RowsProps) {
  // Several rows may share an id on purpose.
  return items.map((item, index) => (
    <Row key={`${'id' in item ? item.id : ''}-${index}`} item={item} pick={pick} closeAll={closeAll} />
  ));
}

/** A menu's content often arrives in pieces; only the rows that it changes are rendered again. */
const Row = memo(
  function Row({ item, pick, closeAll }: { item: MenuItem } & Omit<RowsProps, 'items'>) {
    if (isSeparator(item)) return <Base.Separator className="menu-rule" />;
    if (isHeading(item)) {
      return (
        <div className="menu-heading">
          <span className="cut">{item.label}</span>
          {item.value ? <span className="menu-value">{item.value}</span> : null}
        </div>
      );
    }
    if (item.submenu) return <Submenu row={item} pick={pick} closeAll={closeAll} />;
    const common = rowProps(item);
    if (item.checked === undefined) {
      return (
        <Base.Item
          {...common}
          closeOnClick={false}
          onClick={() => {
            if (!item.control) pick(item);
          }}
        >
          <RowBody row={item} />
        </Base.Item>
      );
    }
    return (
      <Base.CheckboxItem
        {...common}
        closeOnClick={false}
        checked={item.checked}
        onClick={({ detail }) => {
          if (!item.stays || detail === 0 || !isSecondPress()) pick(item);
        }}
      >
        <RowBody row={item} />
      </Base.CheckboxItem>
    );
  },
  (before, after) => sameItem(before.item, after.item),
);

function Submenu({ row, pick, closeAll }: { row: MenuRow } & Omit<RowsProps, 'items'>) {
  const style = useSurfaceStyle('menu');
  return (
    <Base.SubmenuRoot>
      <Base.SubmenuTrigger {...rowProps(row)} delay={80}>
        <RowBody row={row} />
      </Base.SubmenuTrigger>
      <Base.Portal className="menu-portal">
        <Base.Positioner
          className="ov-layer menu-layer"
          data-overlay-layer=""
          positionMethod="fixed"
          sideOffset={-2}
          alignOffset={-6}
          collisionPadding={8}
        >
          <Base.Popup
            className={`menu scrolls ${typeof row.submenu === 'function' ? 'menu-pane' : bare(row.submenu)}`}
            style={style}
            aria-label={typeof row.label === 'string' ? row.label : undefined}
          >
            <More up />
            {typeof row.submenu === 'function' ? (
              row.submenu({ closeAll })
            ) : (
              <Rows items={row.submenu ?? []} pick={pick} closeAll={closeAll} />
            )}
            <More />
          </Base.Popup>
        </Base.Positioner>
      </Base.Portal>
    </Base.SubmenuRoot>
  );
}

function RowBody({ row }: { row: MenuRow }) {
  return (
    <>
      <span className="menu-icon" aria-hidden>
        {row.icon}
      </span>
      <span className="menu-text">
        <span className="cut">
          {row.label}
          {row.spoken ? <span className="sr-only">, {row.spoken}</span> : null}
        </span>
        {row.description ? <span className="menu-description cut">{row.description}</span> : null}
      </span>
      {row.value ? <span className="menu-value cut">{row.value}</span> : null}
      {row.accel ? <span className="menu-value">{row.accel}</span> : null}
      {row.control}
      {row.checked ? <Check className="menu-mark" size={14} aria-hidden /> : null}
      {row.submenu ? <ChevronRight className="menu-chevron" size={13} aria-hidden /> : null}
    </>
  );
}

function rowProps(row: MenuRow) {
  const tone = row.danger ? 'danger' : row.accent ? 'accent' : '';
  return {
    className: `menu-row ${tone} ${row.description ? 'two-lines' : ''}`,
    disabled: row.disabled,
    'data-id': row.id,
    'data-tip': row.title,
    onKeyDown:
      row.step &&
      ((event: KeyboardEvent) => {
        const direction =
          event.key === 'ArrowLeft'
            ? -1
            : event.key === 'ArrowRight' || event.key === 'Enter' || event.key === ' '
              ? 1
              : 0;
        if (!direction) return;
        event.preventDefault();
        event.stopPropagation();
        row.step?.(direction);
      }),
  };
}

/** On a busy machine, a menu keeps focus for a while after Escape. What is typed then is meant for the page that had focus before. */
function useKeysAfterEscape(open: boolean): { begin(): void; take(event: KeyboardEvent): boolean } {
  const state = useRef({ isFromPage: false, isLeft: false, wasOpen: false });
  if (open && !state.current.wasOpen)
    state.current = {
      isFromPage: document.activeElement?.localName === 'controlledframe',
      isLeft: false,
      wasOpen: true,
    };
  useLayoutEffect(() => {
    state.current.wasOpen = open;
  }, [open]);
  return {
    begin() {
      state.current.isLeft = state.current.isFromPage;
    },
    take(event) {
      const key = state.current.isLeft ? passedOn(event.nativeEvent) : null;
      if (!key) return false;
      event.preventDefault();
      event.stopPropagation();
      navRef.current?.takeBack({ key, time: sharedTime(event.timeStamp) });
      return true;
    },
  };
}

function reasonOf(reason: string): DismissReason {
  if (reason === 'escape-key') return 'escape';
  return reason === 'focus-out' ? 'focus' : 'outside';
}

/** Whether the menu accepts picks. False after a long press has opened it, until the next press begins. */
function useArming(open: boolean, touchArming: boolean): RefObject<boolean> {
  const armed = useRef(true);
  useEffect(() => {
    armed.current = !touchArming;
    if (!open || !touchArming) return;
    const arm = () => {
      armed.current = true;
    };
    addEventListener('pointerdown', arm, { capture: true, once: true });
    addEventListener('keydown', arm, { capture: true, once: true });
    return () => {
      removeEventListener('pointerdown', arm, true);
      removeEventListener('keydown', arm, true);
    };
  }, [open, touchArming]);
  return armed;
}

function useFirstRow(open: boolean, popup: RefObject<HTMLElement | null>, byKeyboard?: boolean): void {
  useEffect(watchModality, []);
  // A menu that stays rendered would open where it was left, so it scrolls back to the top. That happens after the pick is carried out:
  // scrolling waits for layout.
  useEffect(() => {
    if (!open) requestAnimationFrame(() => popup.current?.scrollTo(0, 0));
  }, [open, popup]);
  useEffect(() => {
    if (!open || !(byKeyboard ?? openedByKeyboard())) return;
    const frame = requestAnimationFrame(() => {
      popup.current?.querySelector<HTMLElement>('[role^="menuitem"]:not([data-disabled])')?.focus();
    });
    return () => cancelAnimationFrame(frame);
  }, [open, popup, byKeyboard]);
}
