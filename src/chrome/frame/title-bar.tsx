/*
 * Draws the top strip of the frame: window buttons or a close button for the drawer, next to the
 * button that opens the main menu. The host decides which of the two comes first, and `isMac`
 * decides how the window buttons look. Clicks on the window buttons become messages to the desktop
 * host, while the menu's open state lives in the store. `BrandButton` and `WindowControls` are
 * exported as well and take props for use in other layouts.
 */
import { host } from '#host';
import { Menu, Minus, Square, X } from 'lucide-react';
import { effectiveSide } from '../../shared/chrome-config.ts';
import { brandmarkRef } from '../state/refs.ts';
import { useDispatch, useStore } from '../state/store-context.ts';
import type { Dispatch } from '../state/types.ts';
import { IconButton } from '../ui/icon-button.tsx';
import { isMac } from '../ui/keys.ts';
import { tap } from '../ui/tap.ts';

/**
 * Toggles the menu: the caller passes the current state and the opposite is stored. A stale
 * `isOpen` would therefore leave the menu as it is.
 */
export function openQuibMenu(dispatch: Dispatch, isOpen: boolean): void {
  dispatch({ ui: { quibMenu: !isOpen } });
}

/** The row that moves the window and holds the window buttons at its outer edge, since the window has no system frame. */
export function TitleBar() {
  const side = useStore(effectiveSide);
  return (
    <div className={`title-bar ${side}`}>
      {host.phone ? <CloseDrawer /> : <WindowControls />}
      <BrandButton wordmark side={side} />
    </div>
  );
}

const CloseDrawer = () => (
  <IconButton label="Close" className="close-drawer" {...tap(() => void host.phone?.tell('close-drawer'))}>
    <X size={17} />
  </IconButton>
);

/**
 * The tip and the label share one text, so a downloaded update is announced as well as marked with
 * the dot. A click still opens the menu and doesn't install anything by itself.
 */
export function BrandButton({ wordmark = false, side }: { wordmark?: boolean; side: 'left' | 'right' }) {
  const ready = useStore((state) => state.update.status === 'downloaded');
  // Anything other than `false` counts as open, not just `true`.
  const open = useStore((state) => state.ui.quibMenu !== false);
  const dispatch = useDispatch();
  const name = ready ? 'Update ready — restart to install' : 'Menu';
  return (
    <button
      type="button"
      ref={(element) => {
        // The shared ref gives other code access to this element. React sets it to null when the
        // button goes away, so readers must allow for that.
        brandmarkRef.current = element;
      }}
      className={`brand ${side}`}
      data-tip={name}
      aria-label={`quibnet. ${name}`}
      aria-haspopup="menu"
      aria-expanded={open}
      onClick={() => openQuibMenu(dispatch, open)}
    >
      {wordmark ? (
        <span className="wordmark" aria-hidden>
          quibnet<b>.</b>
        </span>
      ) : null}
      <Menu size={16} aria-hidden />
      {ready ? <i className="brand-dot" /> : null}
    </button>
  );
}

/**
 * Desktops leave the buttons of a window out of the Tab order. Otherwise, people who press Tab once too often in a form and type on would
 * minimize or close the window.
 */
const BY_POINTER = { tabIndex: -1 };

/**
 * `vertical` only adds a class; the buttons and their order stay the same. On a host without
 * `desktop`, the handlers do nothing.
 */
export function WindowControls({ vertical = false }: { vertical?: boolean }) {
  const minimize = () => host.desktop?.tell('window-minimize');
  const maximize = () => host.desktop?.tell('window-maximize');
  const close = () => host.desktop?.tell('window-close');
  const shape = vertical ? 'vertical' : '';
  // The Mac buttons are bare elements without icons, in the order close, minimize, zoom. Zoom
  // sends the same message as Maximize does in the other branch, where close comes last.
  if (isMac) {
    return (
      <div className={`window-controls mac ${shape}`}>
        <button type="button" {...BY_POINTER} className="close" aria-label="Close" data-tip="Close" onClick={close} />
        <button
          type="button"
          {...BY_POINTER}
          className="minimize"
          aria-label="Minimize"
          data-tip="Minimize"
          onClick={minimize}
        />
        <button type="button" {...BY_POINTER} className="zoom" aria-label="Zoom" data-tip="Zoom" onClick={maximize} />
      </div>
    );
  }
  return (
    <div className={`window-controls ${shape}`}>
      <IconButton {...BY_POINTER} label="Minimize" onClick={minimize}>
        <Minus />
      </IconButton>
      <IconButton {...BY_POINTER} label="Maximize" onClick={maximize}>
        <Square />
      </IconButton>
      <IconButton {...BY_POINTER} label="Close" className="close" onClick={close}>
        <X />
      </IconButton>
    </div>
  );
}
