/**
 * When the keyboard comes back to the page, returns it to the field of this frame that had it last. The engine has forgotten which one
 * that was.
 */
export function takeFocusAgain(): void {
  let last: HTMLElement | null = null;
  addEventListener('focusin', (event) => {
    const [field] = event.composedPath();
    last = field instanceof HTMLElement ? field : null;
  });
  quibHost.on('quib:focus-again', () => {
    window.focus();
    last?.focus({ preventScroll: true });
  });
}
