/*
 * Draws the saved logins as a virtual list in which one login can be open and show its details.
 * The virtualizer picks the rows to render from the scroll position, and `rangeExtractor` adds the
 * row that holds the keyboard position. `current` ties both together: focus and keys set it, and
 * it decides which row Tab reaches. When the last row is rendered, the parent is told through
 * `onEnd`, so that it can supply more.
 */
import { defaultRangeExtractor, useVirtualizer } from '@tanstack/react-virtual';
import { type KeyboardEvent, type ReactNode, useEffect, useLayoutEffect, useRef, useState } from 'react';
import { flushSync } from 'react-dom';
import type { CredentialMetadata } from '../../../shared/bridge/passwords.ts';
import { prettyUrl } from '../../../shared/web-address.ts';
import { appTile } from '../../ui/app-tile.ts';
import { TileIcon } from '../../ui/tile-icon.tsx';

type LoginListProps = {
  logins: readonly CredentialMetadata[];
  /** Called when the last of `logins` is visible. */
  onEnd(): void;
  /** The login whose details are shown. */
  openId: string | null;
  onOpen(id: string | null): void;
  findingOf(login: CredentialMetadata): string | null;
  details(login: CredentialMetadata): ReactNode;
  /** Shown after the last login. */
  children: ReactNode;
};

/**
 * Estimated row height in pixels. `measureElement` replaces it with the real height, which differs
 * for an open row.
 */
const ROW = 42;

/** Only visible rows are drawn. The arrow keys move through all of them; Tab stops at one. */
export function LoginList({ logins, onEnd, openId, onOpen, findingOf, details, children }: LoginListProps) {
  const scroller = useRef<HTMLElement>(null);
  // Index of the row that Tab reaches. It can exceed a list that has become shorter, so its uses
  // below check or clamp it.
  const [current, setCurrent] = useState(0);
  const virtualizer = useVirtualizer({
    count: logins.length,
    getScrollElement: () => scroller.current,
    estimateSize: () => ROW,
    // Keyed by id, so a measured height stays with its login when the indexes shift.
    getItemKey: (index) => logins[index]!.id,
    overscan: 6,
    // With rows 10 to 20 in range and `current` at 3, this gives 3, 10, … 20. An index past the
    // end is left out, because rendering it would read a login that does not exist.
    rangeExtractor: (range) => {
      const visible = defaultRangeExtractor(range);
      // The focused row stays in the document, wherever the list is scrolled.
      return current >= range.count || visible.includes(current)
        ? visible
        : [...visible, current].sort((a, b) => a - b);
    },
  });
  const rows = virtualizer.getVirtualItems();
  // The overscan makes this true up to six rows early. An empty list counts as being at its end: 0
  // >= -1.
  const isAtEnd = (rows.at(-1)?.index ?? 0) >= logins.length - 1;
  useEffect(() => {
    if (isAtEnd) onEnd();
  }, [isAtEnd]);
  // The list starts at the open login, also when the user returns from a form.
  const hasCome = logins.length > 0;
  // Runs on mount and when the first logins arrive, but not when `openId` changes, so opening a
  // row does not move the list. Index 0 is already at the top, and -1 means that the login is not
  // loaded.
  useLayoutEffect(() => {
    const index = logins.findIndex(({ id }) => id === openId);
    if (index > 0) virtualizer.scrollToIndex(index, { align: 'center' });
  }, [hasCome]);

  // Escape closes the open login from anywhere in the section. The other keys need the focus on a
  // row button, so inside the details they keep their usual effect.
  const onKeyDown = (event: KeyboardEvent) => {
    const row = (event.target as Element).closest('.login-row');
    if (event.key === 'Escape' && openId) {
      event.stopPropagation();
      onOpen(null);
      return focusRow(logins.findIndex(({ id }) => id === openId));
    }
    // Keys not listed give undefined. At the edges, such as ArrowUp on row 0, the index -1 finds
    // no login and nothing happens.
    const to = { ArrowUp: current - 1, ArrowDown: current + 1, Home: 0, End: logins.length - 1 }[event.key];
    if (!row || to === undefined || !logins[to]) return;
    event.preventDefault();
    focusRow(to);
  };
  // The order matters. `flushSync` renders the target row first, since `rangeExtractor` includes
  // `current`; without it, End in a long list would find no element to focus. The virtualizer does
  // the scrolling, so the browser's own is turned off.
  const focusRow = (index: number) => {
    flushSync(() => setCurrent(index));
    virtualizer.scrollToIndex(index, { align: 'auto' });
    scroller.current
      ?.querySelector<HTMLElement>(`[data-index="${index}"] > .login-row`)
      ?.focus({ preventScroll: true });
  };

  return (
    <section ref={scroller} className="logins scrolls" aria-label="Saved passwords" onKeyDown={onKeyDown}>
      <div className="login-rows" style={{ height: virtualizer.getTotalSize() }}>
        {rows.map(({ index, key, start }) => {
          const login = logins[index]!;
          const { id, origin, username, title } = login;
          const isOpen = id === openId;
          const finding = findingOf(login);
          const host = prettyUrl(origin);
          return (
            <div
              key={key}
              ref={virtualizer.measureElement}
              data-index={index}
              className={`login ${isOpen ? 'open' : ''}`}
              style={{ transform: `translateY(${start}px)` }}
            >
              <button
                type="button"
                className="panel-open login-row"
                tabIndex={index === Math.min(current, logins.length - 1) ? 0 : -1}
                aria-expanded={isOpen}
                onFocus={() => setCurrent(index)}
                onClick={() => onOpen(isOpen ? null : id)}
              >
                <TileIcon tile={appTile(origin)} letterSize={11} className="small" />
                <span className="panel-text">
                  <span className="cut" dir="auto">
                    {title || host}
                  </span>
                  <small className="cut">
                    {username || 'No username'}
                    {title && title !== host ? ` · ${host}` : ''}
                  </small>
                  {finding ? (
                    <small className="finding" data-id="password-health-finding">
                      {finding}
                    </small>
                  ) : null}
                </span>
              </button>
              {isOpen ? details(login) : null}
            </div>
          );
        })}
      </div>
      {children}
    </section>
  );
}
