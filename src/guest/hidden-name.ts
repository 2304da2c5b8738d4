import { GUEST_NAME } from '../shared/guest-wire.ts';

declare global {
  /** The page's name, which the main process reads. */
  var quibName: string | undefined;
}

/**
 * Hides from the page the name that pairs it with its element. The main process still finds it here, also when the document went on before
 * the main process was told. The blank document before a page keeps its name, in case it is asked for there.
 */
export function hideName(): void {
  if (location.href === 'about:blank' || !window.name.startsWith(GUEST_NAME)) return;
  globalThis.quibName = window.name;
  window.name = '';
}
