/** A tab that is dragged from one window's list onto another's. Both ends and the main process read the same payload. */
export const TAB_WINDOW_DRAG_TYPE = 'application/x-quib-shared-tab';
export const TAB_ID_LIMIT = 200;

export function normalizeTransferTabId(value: unknown): string | null {
  if (typeof value !== 'string') return null;
  const id = value.trim();
  return id && id.length <= TAB_ID_LIMIT ? id : null;
}

export function tabWindowDragPayload(tabId: unknown): string | null {
  const id = normalizeTransferTabId(tabId);
  return id && JSON.stringify({ version: 1, tabId: id });
}

export function parseTabWindowDragPayload(value: unknown): string | null {
  if (typeof value !== 'string' || value.length > TAB_ID_LIMIT + 40) return null;
  try {
    const payload: unknown = JSON.parse(value);
    const { version, tabId } = (payload ?? {}) as { version?: unknown; tabId?: unknown };
    return version === 1 ? normalizeTransferTabId(tabId) : null;
  } catch {
    return null;
  }
}
