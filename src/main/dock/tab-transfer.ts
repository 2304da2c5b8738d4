/** Which window may show a tab of the shared dock that the user drags, or sends there from a menu. */

export const TAB_TRANSFER_WINDOW_LIMIT = 12;
export const TAB_WINDOW_DRAG_MAX_AGE_MS = 30_000;
const LABEL_LIMIT = 80;

export type TabWindowDragSession = { sourceContentsId: number; tabId: string; expiresAt: number };
export type TransferTarget = { contentsId: number; label: string };
export type TransferWindow = { contentsId: number; activeTitle?: string };

export const normalizeTransferLabel = (value: unknown): string =>
  typeof value === 'string'
    ? value
        .replace(/\p{Cc}/gu, '')
        .trim()
        .slice(0, LABEL_LIMIT)
    : '';

/** The drags in progress, one per window. The page only names a tab; its source window is recorded here. */
export class TabDrags {
  readonly #sessions = new Map<number, TabWindowDragSession>();
  readonly #now: () => number;

  constructor(now: () => number = Date.now) {
    this.#now = now;
  }

  start(sourceContentsId: number, tabId: string): void {
    for (const [source, session] of this.#sessions) {
      if (session.expiresAt <= this.#now() || session.tabId === tabId) this.#sessions.delete(source);
    }
    this.#sessions.set(sourceContentsId, {
      sourceContentsId,
      tabId,
      expiresAt: this.#now() + TAB_WINDOW_DRAG_MAX_AGE_MS,
    });
  }

  /** True once for a drag of this tab from another window that is still open. */
  drop(destinationContentsId: number, tabId: string, isOpen: (contentsId: number) => boolean): boolean {
    const [session, ...others] = [...this.#sessions.values()].filter(
      (drag) =>
        drag.sourceContentsId !== destinationContentsId &&
        drag.tabId === tabId &&
        drag.expiresAt > this.#now() &&
        isOpen(drag.sourceContentsId),
    );
    if (!session || others.length > 0) return false;
    return this.#sessions.delete(session.sourceContentsId);
  }
}

export function tabTransferTargets(windows: TransferWindow[], sourceContentsId: number): TransferTarget[] {
  return windows
    .filter(({ contentsId }) => contentsId !== sourceContentsId)
    .slice(0, TAB_TRANSFER_WINDOW_LIMIT)
    .map(({ contentsId, activeTitle }, index) => {
      const title = normalizeTransferLabel(activeTitle);
      return { contentsId, label: `Window ${index + 1}${title && ` — ${title}`}` };
    });
}
