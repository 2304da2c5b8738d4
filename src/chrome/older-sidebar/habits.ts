/**
 * Behavior that applies to the whole page: who has the keyboard after a click, tooltips, and a menu that closes when the user clicks
 * elsewhere.
 */
import { anchorOf, tell } from './bridge.ts';
import { KEEPS_MENU } from './controls.ts';

const RETURN_MS = 80;
const TOOLTIP_MS = 450;

/** Returns focus after a click: clicking in the sidebar shouldn't interrupt typing in the page beside it. */
export function returnFocus(): void {
  const look = () => {
    const takesText = document.activeElement?.matches('input, textarea, select, [contenteditable]');
    if (document.hasFocus() && !takesText) tell('action', 'return-content-focus');
  };
  addEventListener('click', () => setTimeout(look, RETURN_MS), true);
}

/** Has the host draw the tooltips, since they are larger than this page. */
export function showTooltips(): void {
  let over: HTMLElement | null = null;
  let timer: ReturnType<typeof setTimeout> | undefined;
  let isShown = false;
  const hide = () => {
    clearTimeout(timer);
    if (isShown) tell('hidePopup', 'tooltip');
    isShown = false;
  };
  const enter = (next: HTMLElement | null) => {
    if (next === over) return;
    hide();
    over = next;
    if (next) timer = setTimeout(() => show(next), TOOLTIP_MS);
  };
  const show = (element: HTMLElement) => {
    const { tip: text } = element.dataset;
    if (!text || !element.isConnected || element.matches(':disabled')) return;
    const { left, right, bottom } = anchorOf(element);
    isShown = true;
    tell('showPopup', 'tooltip', { text, center: Math.round((left + right) / 2), bottom });
  };
  addEventListener('pointerover', ({ target }) => enter((target as Element).closest('[data-tip]')), true);
  document.documentElement.addEventListener('pointerleave', () => enter(null));
  addEventListener(
    'mousedown',
    ({ target }) => {
      hide();
      if (!(target as Element).closest(`.${KEEPS_MENU}`)) tell('hidePopup', 'quibnetmenu');
    },
    true,
  );
}
