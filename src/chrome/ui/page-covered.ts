/**
 * Whether something keeps the mouse from the visited pages: a menu, a box, a dialog, the palette. Keys that no element gets are then
 * not for the pages either.
 */
export const isPageCovered = (): boolean =>
  document.querySelector('[data-overlay-backdrop]:not([data-closed])') !== null;
