/** Says that the account has run out of credit, in whichever place is visible at the moment. */
import { host } from '#host';
import { CircleAlert } from 'lucide-react';
import { useLayoutEffect } from 'react';
import { isSidebarFloating } from '../../shared/chrome-config.ts';
import { useDispatch, useStore } from '../state/store-context.ts';
import type { ChromeState } from '../state/types.ts';
import { isOutOfCredit } from './account-row.tsx';
import './billing-alert.css';

const BAR_HEIGHT = 34;
const TIP = 'Your quibnet account is out of credit — click to add funds';

const useOutOfCredit = (): boolean => useStore(({ ui }) => isOutOfCredit(ui.account));
const isBarVisible = (state: ChromeState): boolean =>
  isOutOfCredit(state.ui.account) && !state.fullscreenTabId && isSidebarFloating(state);

function useOpenBilling(): () => void {
  const dispatch = useDispatch();
  return () => {
    if (host.phone) void host.phone.tell('open-billing');
    else dispatch({ ui: { dialog: 'billing' } });
  };
}

/** Below the whole sidebar. */
export function BillingFooter() {
  const open = useOpenBilling();
  if (!useOutOfCredit()) return null;
  return (
    <button type="button" className="billing" data-id="billing-footer" data-tip={TIP} onClick={open}>
      <CircleAlert size={14} aria-hidden />
      <span className="cut">Out of credits</span>
      <b>Add funds</b>
    </button>
  );
}

/** Below the icons of the rail. */
export function BillingRailPill() {
  const open = useOpenBilling();
  if (!useOutOfCredit()) return null;
  return (
    <button
      type="button"
      className="billing-pill"
      data-id="billing-rail-pill"
      data-tip={TIP}
      aria-label={TIP}
      onClick={open}
    >
      $0
    </button>
  );
}

/** Along the window, whose sidebar may be hidden. Pages, panels, and notifications leave room for it. */
export function BillingBar() {
  const open = useOpenBilling();
  const isVisible = useStore(isBarVisible);
  useLayoutEffect(() => {
    document.documentElement.style.setProperty('--billing-bar-h', isVisible ? `${BAR_HEIGHT}px` : '0px');
  }, [isVisible]);
  if (!isVisible) return null;
  return (
    <button type="button" className="billing bar" data-id="billing-bar" onClick={open}>
      <CircleAlert size={15} aria-hidden />
      <span className="cut">Your quibnet account is out of credits</span>
      <b>Add funds</b>
    </button>
  );
}
