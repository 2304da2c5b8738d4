import { useCallback, useEffect, useRef, useState } from 'react';
import { createPortal } from 'react-dom';
import { host } from '#host';
import { effectiveSide } from '../../shared/chrome-config.ts';
import { contentIdsRef } from '../state/refs.ts';
import { useStore, useTab } from '../state/store-context.ts';
import { loadText, useMetrics } from './metrics.ts';
import type { Rect } from './overlay/index.ts';
import './page-preview.css';
import { pointerMoved } from './pointer-moves.ts';
import { useChromeTransitioning } from './transitions.tsx';

const WIDTH = 300;
const HEIGHT = Math.round((WIDTH * 9) / 16) + 30;
const GAP = 8;
const CLOSE_AFTER_MS = 160;
/** How long the pointer must rest on a row, so that nothing appears while it crosses a list on its way elsewhere. */
const OPEN_AFTER_MS = 250;
/**
 * No preview opens for this long after a drag. After dragging a tab into another window, the pointer is there, but Chromium 156 reports it
 * where the drag began.
 */
const AFTER_DRAG_MS = 1000;

export type PreviewTarget = { tabId: string | null; title: string; anchor: Rect };

/** One preview for a list: it opens beside the sidebar, moves from row to row, and closes soon after the pointer leaves. */
export function usePagePreview(allowed: boolean) {
  const [target, setTarget] = useState<PreviewTarget | null>(null);
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);
  const draggedAt = useRef(Number.NEGATIVE_INFINITY);
  const sliding = useChromeTransitioning();
  const gone = useStore((state) => target?.tabId != null && !state.tabs.some((tab) => tab.id === target.tabId));
  const close = useCallback(() => {
    clearTimeout(timer.current);
    setTarget(null);
  }, []);
  useEffect(() => {
    // A click closes the preview: the user has seen enough, and what opens next must not be covered.
    const dragged = () => {
      draggedAt.current = performance.now();
    };
    addEventListener('pointerdown', close, true);
    addEventListener('dragend', dragged);
    return () => {
      removeEventListener('pointerdown', close, true);
      removeEventListener('dragend', dragged);
      close();
    };
  }, [close]);
  useEffect(() => {
    if (sliding || gone || !allowed) close();
  }, [sliding, gone, allowed, close]);

  const open = useCallback(
    (element: HTMLElement, tabId: string | null, title: string) => {
      if (host.phone || sliding || !allowed || !pointerMoved() || performance.now() - draggedAt.current < AFTER_DRAG_MS)
        return;
      clearTimeout(timer.current);
      const show = () => {
        const box = element.getBoundingClientRect();
        const sidebar = element.closest('.sb')?.getBoundingClientRect() ?? box;
        if (element.isConnected)
          setTarget({ tabId, title, anchor: { x: sidebar.x, width: sidebar.width, y: box.y, height: box.height } });
      };
      setTarget((now) => {
        if (now) queueMicrotask(show);
        else timer.current = setTimeout(show, OPEN_AFTER_MS);
        return now;
      });
    },
    [sliding, allowed],
  );
  const closeSoon = useCallback(() => {
    clearTimeout(timer.current);
    timer.current = setTimeout(() => setTarget(null), CLOSE_AFTER_MS);
  }, []);
  return { preview: target ? <PagePreview {...target} /> : null, open, closeSoon, close };
}

export function PagePreview({ tabId, title, anchor }: PreviewTarget) {
  const side = useStore(effectiveSide);
  const shot = useShot(tabId);
  const load = useMetrics(true)?.views.find((view) => view.tabId === tabId);
  const left =
    side === 'left'
      ? Math.min(anchor.x + anchor.width + GAP, innerWidth - WIDTH - GAP)
      : Math.max(anchor.x - WIDTH - GAP, GAP);
  const top = Math.max(GAP, Math.min(anchor.y - GAP, innerHeight - HEIGHT - GAP));
  return createPortal(
    <div className="page-preview" style={{ left, top, width: WIDTH }} aria-hidden>
      <div className="shot">{shot ? <img src={shot} alt="" /> : <span>No preview available</span>}</div>
      <div className="caption">
        <span className="cut" dir="auto">
          {title}
        </span>
        {load && (load.cpu > 0 || load.memMb > 0) ? <span className="load">{loadText(load, 0)}</span> : null}
      </div>
    </div>,
    document.getElementById('floating-root') ?? document.body,
  );
}

/** The picture of the tab's current page, not of one that it has left. */
function useShot(tabId: string | null): string | null {
  const url = useTab(tabId)?.url;
  const [shot, setShot] = useState<{ of: string; picture: string } | null>(null);
  const wanted = `${tabId} ${url}`;
  useEffect(() => {
    if (!tabId) return;
    let shown = true;
    const view = contentIdsRef.current().find((entry) => entry.tabId === tabId);
    void host
      .ask('capture-webview', { tabId, webContentsId: view?.live ? view.webContentsId : -1, url })
      .then((picture) => {
        if (shown && picture) setShot({ of: wanted, picture });
      });
    return () => {
      shown = false;
    };
  }, [tabId, url, wanted]);
  return shot?.of === wanted ? shot.picture : null;
}
