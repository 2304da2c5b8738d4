/** The card in which the window's pages are shown, and what is drawn over them. */
import { useContext, useLayoutEffect, useSyncExternalStore } from 'react';
import { createPortal } from 'react-dom';
import { isChromeFlush } from '../../shared/chrome-config.ts';
import { paneFrameCss, paneRect } from '../../shared/split.ts';
import { browsingHistory } from '../state/browsing-history.ts';
import { StateCtx, useStore } from '../state/store-context.ts';
import { AppSplash } from './app-splash.tsx';
import { currentCovers, endCover, subscribeCovers } from './app-cover.ts';
import { cardInsets } from './card-geometry.ts';
import { CreateGuest } from './create-guest.ts';
import { GuestHost } from './guest-host.ts';
import { pageCard, pagesIn } from './page-card.ts';
import { subscribeTrouble, threatTo, troubleOf } from './page-trouble.ts';
import { PaneChrome, useFocusPane } from './pane-chrome.tsx';
import { ThreatCard } from './threat-card.tsx';
import { TroubleCard } from './trouble-card.tsx';
import { UnsavedTexts } from './unsaved-texts.tsx';

export function ContentHost() {
  const store = useContext(StateCtx);
  const create = useContext(CreateGuest);
  const card = pageCard();
  const insets = useStore(cardInsets);
  const flush = useStore(isChromeFlush);
  const isSplit = useStore((state) => state.split !== null);
  const isLifted = useStore((state) => state.fullscreenTabId !== null);
  const classes = ['content-card', flush && 'flush', isSplit && 'split', isLifted && 'full'].filter(Boolean).join(' ');
  // Until the first state arrives, the card keeps its initial position.
  const isFilled = useStore((state) => state.tabs.length > 0);
  useLayoutEffect(() => {
    if (isFilled)
      Object.assign(card, { className: classes }).style.inset = [
        insets.top,
        insets.right,
        insets.bottom,
        insets.left,
      ].join(' ');
  }, [card, classes, insets, isFilled]);
  useLayoutEffect(() => {
    const host = new GuestHost({
      card: pagesIn(card),
      store,
      history: browsingHistory(),
      create,
    });
    return () => host.dispose();
  }, [card, store, create]);

  return createPortal(
    <>
      <Covers />
      <Troubles />
      {isSplit ? <PaneChrome /> : null}
    </>,
    card,
  );
}

/** Covers for apps whose page is still loading. Each is inside its page's frame, so the page's dialogs appear above it. */
function Covers() {
  const covers = useSyncExternalStore(subscribeCovers, currentCovers);
  const apps = useStore((state) => state.apps);
  const tabs = useStore((state) => (covers.length > 0 ? state.tabs : null));
  const dark = useStore((state) => state.theme === 'dark');
  return covers.map(({ tabId, frame, ready }) => {
    const app = apps.find(({ id }) => id === tabs?.find((tab) => tab.id === tabId)?.app);
    return (
      app &&
      createPortal(<AppSplash app={app} ready={ready} dark={dark} onGone={() => endCover(frame)} />, frame, tabId)
    );
  });
}

/** What lies over visible tabs whose page failed, was blocked, or has lost something. */
function Troubles() {
  const shown = useStore((state) =>
    (state.split ? [state.split.left, state.split.right] : [state.activeTabId]).filter((id) => id !== null),
  );
  return (
    <>
      <UnsavedTexts shown={shown} />
      {shown.map((tabId) => (
        <TroubleLayer key={tabId} tabId={tabId} />
      ))}
    </>
  );
}

function TroubleLayer({ tabId }: { tabId: string }) {
  const trouble = useSyncExternalStore(subscribeTrouble, () => troubleOf(tabId));
  const threat = useSyncExternalStore(subscribeTrouble, () => threatTo(tabId));
  const place = useStore((state) => paneFrameCss(paneRect(state, tabId), state.split !== null));
  const focus = useFocusPane(tabId);
  if (!threat && !trouble) return null;
  return (
    <div style={{ display: 'contents' }} onPointerDown={focus}>
      {threat ? (
        <ThreatCard key={threat.url} tabId={tabId} threat={threat} style={place} />
      ) : (
        trouble && <TroubleCard key={trouble.kind} tabId={tabId} trouble={trouble} style={place} />
      )}
    </div>
  );
}
