import { GUEST_NAME } from '../shared/guest-wire.ts';

declare global {
  /** The page's name, which the main process reads. */
  var quibName: string | undefined;
}

/**
 * No page finds the name that pairs it with its element, yet the main process still does when the document went on before it was
 * told. The blank one before a page keeps it, for when it is asked for there.
 */
export function hideName(): void {
  if (location.href === 'about:blank' || !window.name.startsWith(GUEST_NAME)) return;
  globalThis.quibName = window.name;
  window.name = '';
}
