/*
 * Draws the address button and the toolbar for the active tab. Both follow the active tab id in
 * the store and look up the tab from it, so a tab switch updates them. Most toolbar buttons just
 * run a named command, while the favorite button opens a picker and the pane button selects a tab
 * directly. A popup over the tab takes precedence over the tab itself for history and for saving.
 * Site trust and page failures come from outside the store and have subscriptions of their own.
 */
import { host } from '#host';
import {
  ArrowLeft,
  ArrowRight,
  Columns2,
  FileText,
  Globe,
  House,
  Lock,
  MessageSquare,
  PanelLeft,
  PanelRight,
  Plus,
  RotateCw,
  Search,
  Star,
} from 'lucide-react';
import { useSyncExternalStore } from 'react';
import { focusedPane, paneTab } from '../../shared/split.ts';
import { openAddress } from '../content/keyboard/opened-fields.ts';
import { failedAddress, subscribeTrouble } from '../content/page-trouble.ts';
import { usePopup } from './use-popup.ts';
import { appHomeUrl, selectTab } from '../state/app-model.ts';
import { homePage } from '../state/boot-record.ts';
import { pageToSave } from '../state/page-to-save.ts';
import { favoriteButtonRef } from '../state/refs.ts';
import { isBeyondSaved, savedPageAt } from '../state/saved-tab.ts';
import { useDispatch, useGetState, useStore, useTab } from '../state/store-context.ts';
import { isProven, isUnsafe, onUnverifiedHosts } from '../state/unsafe-sites.ts';
import { useCommand } from '../state/use-command.ts';
import { IconButton } from '../ui/icon-button.tsx';
import { withKeys } from '../ui/keys.ts';
import { SiteAddress, useAddressText } from '../ui/site-address.tsx';
import { useBusy } from '../ui/use-busy.ts';
import { useDock } from '../ui/use-dock.ts';
import { ActionBar } from './action-bar.tsx';
import { PdfTools, useTabPdf } from './pdf-tools.tsx';

const PROMPT = 'Search or enter a URL';

/** Shows where the active tab is. It isn't an editable field: a click opens the palette. */
export function UrlButton() {
  const tab = useTab(useStore((state) => state.activeTabId));
  const shownPdf = useTabPdf();
  // Once the tab is heading elsewhere, the PDF is ignored so that the button shows the
  // destination.
  const pdf = tab?.goingTo ? null : shownPdf;
  const dispatch = useDispatch();
  const busy = useBusy(tab?.loading ?? false);
  // Null means that no failure is recorded for this tab, and the checks below compare with exactly
  // that.
  const failed = useSyncExternalStore(subscribeTrouble, () => failedAddress(tab?.id ?? null));
  // The failed address comes first, then the one being loaded, then the page that is open. A
  // failed load thus keeps showing what was asked for.
  const address = failed ?? tab?.goingTo ?? tab?.url;
  // A blank page counts as having no address, which brings up the prompt and the search icon.
  const url = address && address !== 'about:blank' ? address : '';
  const text = useAddressText(url);
  const unsafe = useSyncExternalStore(onUnverifiedHosts, () => isUnsafe(url)) && failed === null;
  // Stricter than `unsafe`: during a navigation `url` is already the destination, and a lock must
  // not vouch for a page that hasn't arrived.
  const proven = useSyncExternalStore(onUnverifiedHosts, () => isProven(url)) && failed === null && !tab?.goingTo;
  // The first match wins: a PDF, then no address, then a proven site. Any other address gets the
  // globe, and "Not secure" is added as text, not as an icon.
  const Glyph = pdf ? FileText : !url ? Search : proven ? Lock : Globe;
  return (
    <div className="url">
      <button
        type="button"
        className={busy ? 'busy' : ''}
        data-id="address"
        onClick={() => openAddress(dispatch)}
        data-tip={pdf ? `${pdf.filename} — open in the built-in PDF viewer` : `${withKeys(PROMPT, 'command-palette')}`}
        aria-label={pdf ? `Open ${pdf.filename}` : url ? `${PROMPT}: ${unsafe ? 'Not secure ' : ''}${text}` : PROMPT}
      >
        {busy ? <span className="spinner" role="img" aria-label="Loading" /> : <Glyph size={13} aria-hidden />}
        {pdf ? (
          <span className="cut">
            <span aria-hidden>PDF · </span>
            {pdf.filename}
          </span>
        ) : url ? (
          <>
            {unsafe ? <span className="unsafe">Not secure </span> : null}
            <SiteAddress url={url} />
          </>
        ) : (
          <span className="cut prompt">{PROMPT}</span>
        )}
      </button>
    </div>
  );
}

/**
 * The split button, the pane button and the PDF tools are drawn only on a desktop host. The rest
 * of the row is the same everywhere.
 */
export function ToolRow() {
  const run = useCommand();
  const tab = useTab(useStore((state) => state.activeTabId));
  // A tab that belongs to an app goes home to the app's address. Without an app, or if the app
  // yields no address, the general home page is used. The result is also shown in the button's
  // label and tip.
  const home = useStore((state) => {
    const app = state.apps.find(({ id }) => id === tab?.app);
    return (app && appHomeUrl(app)) || homePage();
  });
  const split = useStore((state) => state.split !== null);
  // With a popup open, Back is enabled even if the tab has no history, and Forward follows the
  // popup's history instead of the tab's.
  const popup = usePopup(tab?.id ?? null);
  return (
    <div className="tools" role="toolbar" aria-label="Page">
      {/* from its first page, a popup leads back to the page below */}
      <IconButton label="Back" disabled={!popup && !tab?.canGoBack} onClick={() => run('back')}>
        <ArrowLeft />
      </IconButton>
      <IconButton label="Forward" disabled={!(popup ?? tab)?.canGoForward} onClick={() => run('forward')}>
        <ArrowRight />
      </IconButton>
      <IconButton label="Reload" onClick={() => run('reload')}>
        <RotateCw />
      </IconButton>
      <IconButton label={`Home — ${home}`} tip={`Home  (${home})`} onClick={() => run('go-home')}>
        <House />
      </IconButton>
      <FavoriteButton />
      {host.desktop ? (
        <>
          <IconButton
            label={split ? 'Close split' : 'Split right'}
            tip={withKeys(split ? 'Close split' : 'Split right', 'split')}
            pressed={split}
            onClick={() => run('split')}
          >
            <Columns2 />
          </IconButton>
          <OtherPaneButton />
          <PdfTools />
        </>
      ) : null}
      <span className="spacer" />
      <ActionBar />
      <IconButton
        label="Send feedback"
        tip={withKeys('Send feedback', 'open-feedback')}
        onClick={() => run('open-feedback')}
      >
        <MessageSquare />
      </IconButton>
      <IconButton label="New tab" onClick={() => run('new-tab')}>
        <Plus />
      </IconButton>
    </div>
  );
}

function FavoriteButton() {
  const tab = useTab(useStore((state) => state.activeTabId));
  const popup = usePopup(tab?.id ?? null);
  // Looks through all tabs, since the popup's page may be saved in a tab other than the one it
  // covers.
  const isPopupSaved = useStore(({ tabs }) => popup !== null && savedPageAt(tabs, popup.url) !== null);
  const open = useStore((state) => !!state.ui.favoritePicker);
  const dispatch = useDispatch();
  const getState = useGetState();
  // Whether there is a page that can be saved at all. If not, the button is disabled and never
  // shows as saved.
  const fits = useStore((state) => pageToSave(state) !== null);
  // For a popup, its own address decides. Otherwise the tab must be in a group and must not have
  // moved beyond its saved page; a grouped tab that has wandered off offers "Add" again.
  const saved = fits && (popup ? isPopupSaved : !!tab?.group && !isBeyondSaved(tab));
  return (
    <IconButton
      ref={(element) => {
        // Shared so that other code can find the button's element; it is null while the button
        // isn't mounted.
        favoriteButtonRef.current = element;
      }}
      label={saved ? 'Move to another tab group' : 'Add to a tab group'}
      className={saved ? 'saved' : ''}
      disabled={!fits}
      aria-haspopup="dialog"
      aria-expanded={open}
      onClick={() => dispatch({ ui: { favoritePicker: pageToSave(getState()) } })}
    >
      <Star />
    </IconButton>
  );
}

/**
 * Moves the focus to the other half of a split by selecting the tab shown there. The icon and the
 * label name the pane it leads to, not the current one.
 */
function OtherPaneButton() {
  const other = useStore((state) => {
    // Anything but a focused left pane gives "left". If that pane holds no tab, the result is null
    // and the button isn't drawn.
    const pane = focusedPane(state) === 'left' ? 'right' : 'left';
    const tabId = paneTab(state, pane);
    return tabId ? { pane, tabId } : null;
  });
  const change = useDock();
  if (!other) return null;
  const Glyph = other.pane === 'left' ? PanelLeft : PanelRight;
  return (
    <IconButton
      label={`Focus the ${other.pane} pane`}
      data-id="focus-other-pane"
      onClick={() => change((dock) => selectTab(dock, other.tabId))}
    >
      <Glyph />
    </IconButton>
  );
}
