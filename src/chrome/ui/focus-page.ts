/** When the frame is done and nothing else took the focus, the keys belong to the visited page again. */
export function focusPage(tabId: string | null): void {
  requestAnimationFrame(() => {
    const focused = document.activeElement;
    if (!tabId || (focused && focused !== document.body)) return;
    document.querySelector<HTMLElement>(`[data-tab-id="${CSS.escape(tabId)}"]`)?.focus();
  });
}
