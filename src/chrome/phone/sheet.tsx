import { type KeyboardEvent, type ReactNode, useEffect, useRef } from 'react';
import { createPortal } from 'react-dom';
import { roveFocus } from '../ui/rove.ts';
import { useRootMark } from '../ui/root-mark.ts';
import { tap } from '../ui/tap.ts';
import { firstFocus, useFocusReturn, watchModality } from '../ui/overlay/focus.ts';
import { keepTabInside } from '../ui/tab-key.ts';
import './sheet.css';

type SheetProps = {
  onClose(): void;
  role?: 'dialog' | 'menu';
  label: string;
  children: ReactNode;
  'data-id'?: string;
};

/**
 * A sheet that slides up from the edge of a phone's screen, above its keyboard. It contains what a desktop shows beside a button or in the
 * middle of the window.
 */
export function MobileSheet({ onClose, role = 'dialog', label, children, ...rest }: SheetProps) {
  const sheet = useRef<HTMLDivElement>(null);
  const returnFocus = useFocusReturn(true);
  const back = useRef(returnFocus);
  useRootMark('sheet');
  useEffect(watchModality, []);
  useEffect(() => {
    const focusBack = back.current;
    firstFocus(sheet)()?.focus({ preventScroll: true });
    return () => {
      const before = focusBack();
      if (before) before.focus({ preventScroll: true });
    };
  }, []);
  const hearKey = (event: KeyboardEvent<HTMLElement>) => {
    if (event.key === 'Escape' && !event.defaultPrevented) {
      event.preventDefault();
      onClose();
    } else if (role === 'menu' && !(event.target instanceof HTMLInputElement)) moveThrough(event);
    keepTabInside(event);
  };
  return createPortal(
    <>
      {/* Closes on the press: otherwise the same finger would press what lies below. */}
      <div className="mm-scrim" data-overlay-backdrop="" onPointerDown={onClose} />
      {/* biome-ignore lint/a11y: the role is a dialog's or a menu's */}
      <div
        ref={sheet}
        className="mm-sheet scrolls"
        role={role}
        aria-modal={role === 'dialog' || undefined}
        aria-label={label}
        tabIndex={-1}
        data-overlay-layer=""
        data-id={rest['data-id']}
        onKeyDown={hearKey}
      >
        <button
          type="button"
          role={role === 'menu' ? 'menuitem' : undefined}
          className="mm-grip"
          aria-label="Close"
          {...tap(onClose)}
        />
        {children}
      </div>
    </>,
    document.body,
  );
}

const ROWS = '.mm-row:not(:disabled)';

function moveThrough(event: KeyboardEvent<HTMLElement>): void {
  const isOnRow = document.activeElement?.matches(ROWS);
  if (isOnRow || event.key !== 'ArrowDown') return roveFocus(event, ROWS);
  event.preventDefault();
  event.currentTarget.querySelector<HTMLElement>(ROWS)?.focus();
}
