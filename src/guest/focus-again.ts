/** The keyboard comes back to the page, and this frame had it: its field goes on where it was. The engine has forgotten which one. */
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
