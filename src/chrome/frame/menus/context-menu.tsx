import { host } from '#host';
import { useEffect } from 'react';
import { popupOf } from '../../state/refs.ts';
import { useDispatch, useStore, useTab } from '../../state/store-context.ts';
import type { ContextMenuRequest } from '../../state/types.ts';
import { useCommandContext } from '../../state/use-command.ts';
import { Menu, pointAnchor } from '../../ui/overlay/index.ts';
import { chromeMenuItems, pageMenuItems } from './page-menu.tsx';

const IGNORE_SCROLL_MS = 150;

/** The single menu that opens at a point: on a page, a tab, an app, a section, or the frame's own text. */
export function ContextMenuHost() {
  const request = useStore((state) => state.ui.contextMenu);
  const dispatch = useDispatch();
  const tab = useTab(useStore((state) => state.activeTabId));
  const context = useCommandContext();
  const close = () => dispatch({ ui: { contextMenu: null } });
  useCloseOnScroll(request, close);
  const pageId = request?.page?.webContentsId;
  useEffect(
    () => (pageId ? () => void host.desktop?.tell('page-menu-closed', { webContentsId: pageId }) : undefined),
    [pageId],
  );
  if (!request) return null;
  const { kind, page, items } = request;
  return (
    <Menu
      key={`${request.x},${request.y},${request.targetId}`}
      open
      anchor={pointAnchor(request.x, request.y)}
      side="right"
      label="Context menu"
      touchArming={request.touch}
      pressedAt={request.pressedAt}
      byKeyboard={page && page.menuSourceType === 'keyboard'}
      items={
        kind === 'page' && page
          ? pageMenuItems(page, popupOf(tab?.id ?? null) ?? tab)
          : kind === 'chrome' && page
            ? chromeMenuItems(page)
            : items
      }
      onPick={(row) => row.run?.(context())}
      onDismiss={close}
      data-id="context-menu"
    />
  );
}

/** Closes the menu when the row it belongs to scrolls away. */
function useCloseOnScroll(request: ContextMenuRequest | null, close: () => void): void {
  useEffect(() => {
    if (!request) return;
    const openedAt = performance.now();
    const under = document
      .elementsFromPoint(request.x, request.y)
      .find((element) => !element.closest('[data-overlay-layer], [data-overlay-backdrop]'));
    const onScroll = ({ target }: Event) => {
      const scrolled = target === document ? document.scrollingElement : target;
      if (
        performance.now() - openedAt > IGNORE_SCROLL_MS &&
        scrolled instanceof Element &&
        under &&
        scrolled.contains(under)
      )
        close();
    };
    addEventListener('scroll', onScroll, true);
    return () => removeEventListener('scroll', onScroll, true);
  }, [request]);
}
