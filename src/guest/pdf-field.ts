export const VIEWER = 'chrome-extension://mhjfbmdgcfjbbpaeojofohoefgiehjai';

/**
 * Keeps the keyboard in the field of a PDF that the user clicks. If the keyboard was outside the page, the engine moves it there only after
 * the click (seen in 156), and the file then returns to the field that had it last. Without focus on the file's element, the click itself
 * moves it first.
 */
export function keepClickedField(): void {
  if (location.ancestorOrigins[0] !== VIEWER) return;
  const leave = () => {
    if (!document.hasFocus() && document.activeElement instanceof HTMLEmbedElement) document.activeElement.blur();
  };
  addEventListener('mousedown', leave, { capture: true, passive: true });
}
