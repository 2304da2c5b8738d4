import { useEffect } from 'react';
import type { ChromeTab } from '../../../shared/records.ts';
import { chromeMenuItems, pageMenuItems } from '../../content/context-menu-params.ts';
import { IS_MOBILE } from '../../state/platform.ts';
import { useDispatch, useStore, useTab } from '../../state/store-context.ts';
import type { ContextMenuRequest } from '../../state/types.ts';
import { Menu, type MenuItem, pointAnchor } from '../../ui/overlay/index.ts';
import { withIcons } from './menu-icons.tsx';
import { sayMissing } from './missing.ts';
import { useContextPick } from './use-context-pick.ts';

const IGNORE_SCROLL_MS = 150;

/** The one menu that opens at a point: on a page, a tab, an app, a section or the frame's own text. */
export function ContextMenuHost() {
  const request = useStore((state) => state.ui.contextMenu);
  const dispatch = useDispatch();
  const tab = useTab(useStore((state) => state.activeTabId));
  const pick = useContextPick();
  const close = () => dispatch({ ui: { contextMenu: null } });
  useCloseOnScroll(request, close);
  if (!request) return null;
  return (
    <Menu
      key={`${request.x},${request.y},${request.targetId}`}
      open
      anchor={pointAnchor(request.x, request.y)}
      side="right"
      label="Context menu"
      touchArming={request.touch}
      byKeyboard={request.page && request.page.menuSourceType === 'keyboard'}
      items={sayMissing(withIcons(itemsOf(request, tab)))}
      onPick={(id) => pick(request, id)}
      onDismiss={close}
      data-id="context-menu"
    />
  );
}

function itemsOf({ kind, page, items }: ContextMenuRequest, tab: ChromeTab | null): MenuItem[] {
  if (kind === 'page' && page) {
    const dead = { back: !tab?.canGoBack, forward: !tab?.canGoForward } as Record<string, boolean>;
    return pageMenuItems(page, !IS_MOBILE).map((item) =>
      'id' in item && dead[item.id] ? { ...item, disabled: true } : item,
    );
  }
  return kind === 'chrome' && page ? chromeMenuItems(page) : items;
}

/** What the menu is about moved away under it. */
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
