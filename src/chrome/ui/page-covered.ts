/**
 * Whether something keeps the mouse away from the visited pages: a menu, a dialog, the palette. Keys that no element receives are then
 * not for the pages either.
 */
export const isPageCovered = (): boolean =>
  document.querySelector('[data-overlay-backdrop]:not([data-closed])') !== null;
