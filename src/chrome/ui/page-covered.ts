/** What keeps the mouse from the visited pages: a menu, a box, a dialog, the palette. Keys that come to nobody are not for them either. */
export const isPageCovered = (): boolean =>
  document.querySelector('[data-overlay-backdrop]:not([data-closed])') !== null;
