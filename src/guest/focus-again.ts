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
    if (isTopInUse()) return;
    window.focus();
    last?.focus({ preventScroll: true });
  });
}

/** Whether the page itself has led the user to a field of its top document, such as a dialog that a button in this frame opens. */
function isTopInUse(): boolean {
  try {
    const { activeElement, body } = window.top!.document;
    return activeElement !== null && activeElement !== body && !activeElement.matches('iframe, frame');
  } catch {
    return false; // it belongs to another site
  }
}
