import { GUEST_NAME } from '../shared/guest-wire.ts';

declare global {
  /** The page's name, read by the main process. */
  var quibName: string | undefined;
}

/**
 * Hides the name that links the page to its element. The main process can still find it here, even if the document navigated before it was
 * reported. The initial blank document keeps its name, in case it is needed there.
 */
export function hideName(): void {
  if (location.href === 'about:blank' || !window.name.startsWith(GUEST_NAME)) return;
  globalThis.quibName = window.name;
  window.name = '';
}
