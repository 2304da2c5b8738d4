/** Inspects the page of the visible tab: what it logs, what it loads, what it is made of, and what it stores. */
import { type ComponentType, useLayoutEffect, useState, useSyncExternalStore } from 'react';
import { inspectSourceState, onInspectSourceTold, wantInspectSource } from '../../state/inspect-source.ts';
import { useStore } from '../../state/store-context.ts';
import { Console } from './console.tsx';
import { Document } from './document.tsx';
import { Network } from './network.tsx';
import { Performance } from './performance.tsx';
import { SeenPageProvider, useWatchedPage } from './seen-page.ts';
import { Storage } from './storage.tsx';
import '../panels.css';
import './inspector.css';

/**
 * The keys are the labels of the buttons, in this order, and also the values kept in lastView.
 */
const VIEWS: Record<string, ComponentType> = { Console, Network, Document, Storage, Performance };
/** The view that the panel shows when it is next opened. */
let lastView = 'Console';

export function Inspector() {
  // Stands above the early returns, as do the other hooks, because React needs the same hooks in
  // the same order at each drawing.
  useLayoutEffect(wantInspectSource, []); // before any view below asks about the page
  const source = useSyncExternalStore(onInspectSourceTold, inspectSourceState);
  const tabId = useStore((state) => state.activeTabId);
  // While the source is waiting or refused, Views isn't mounted, so no page is watched.
  if (source === 'waiting') return <p className="inspect-wait">Attaching inspector…</p>;
  if (source === 'refused')
    return (
      <p className="panel-empty inspect-none">
        The inspector sees only pages of your first account. Press Ctrl+Alt+I in the page for the engine’s own developer
        tools.
      </p>
    );
  if (!tabId) return <p className="panel-empty inspect-none">Open a page to inspect it.</p>;
  // The key makes another tab start with a new Views, so filters and choices don't carry over from
  // one tab to the next. The view itself does, through lastView.
  return <Views key={tabId} tabId={tabId} />;
}

function Views({ tabId }: { tabId: string }) {
  // Watched here and not in the single views, so they share one page object that stays when the
  // user switches. Only the current view is mounted; its own state, such as filter words, is lost
  // on switching.
  const page = useWatchedPage(tabId);
  const [view, setView] = useState(lastView);
  // Falls back to the console if the name isn't among the views.
  const View = VIEWS[view] ?? Console;
  const show = (name: string) => {
    lastView = name;
    setView(name);
  };
  return (
    <SeenPageProvider value={page}>
      <div className="inspector" data-id="inspector">
        <nav className="inspect-views" aria-label="Views">
          {Object.keys(VIEWS).map((name) => (
            <button key={name} type="button" aria-current={name === view} onClick={() => show(name)}>
              {name}
            </button>
          ))}
        </nav>
        <View />
      </div>
    </SeenPageProvider>
  );
}
