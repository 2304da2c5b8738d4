/**
 * What the user typed must not be lost without a word. The engine lets embedded pages go without the question that they may
 * have for this, so it is put here: their listeners hear the same event, and what they answer counts.
 */
import { LEAVE_QUESTION } from '../shared/guest-reports.ts';

/** Where the page is to go: steps through its history, or an address. Nothing for a page that is closed or loaded anew. */
export type Way = number | string | null;

declare global {
  var quibMinds: (way: Way) => boolean;
  var quibHoldsWork: () => boolean;
}

export function guardWork(): void {
  globalThis.quibMinds = (way) => !staysHere(way) && wantsToStay();
  globalThis.quibHoldsWork = () => wantsToStay() || hasFilledField();
  // The frame has asked before it sends the page away. This is for links, forms and scripts of the page's own.
  navigation.addEventListener('navigate', (event) => {
    const { cancelable, defaultPrevented, destination, downloadRequest } = event;
    if (
      !cancelable ||
      defaultPrevented ||
      destination.sameDocument ||
      downloadRequest !== null ||
      !/^https?:/.test(destination.url)
    )
      return;
    if (wantsToStay() && !confirm(LEAVE_QUESTION)) event.preventDefault();
  });
}

/** Asks the page and the frames of its own site in it; others cannot be reached from here. */
function wantsToStay(view: Window = window): boolean {
  if (!view.navigator.userActivation.hasBeenActive) return false;
  const event = view.document.createEvent('BeforeUnloadEvent') as BeforeUnloadEvent;
  event.initEvent('beforeunload', false, true);
  view.dispatchEvent(event);
  return (
    event.defaultPrevented ||
    String(event.returnValue) !== '' ||
    Array.from({ length: view.length }, (_, index) => view[index]!).some((frame) => {
      try {
        return wantsToStay(frame);
      } catch {
        return false;
      }
    })
  );
}

/** For who would lead the page away unasked: most pages do not object, and yet somebody has typed into them. */
const hasFilledField = (): boolean =>
  [...document.querySelectorAll<HTMLInputElement | HTMLTextAreaElement>('input, textarea')].some(
    (field) => field.value !== field.defaultValue && field.checkVisibility(),
  );

/** Steps within one document lose nothing. */
function staysHere(way: Way): boolean {
  if (typeof way === 'number')
    return navigation.entries()[(navigation.currentEntry?.index ?? -1) + way]?.sameDocument === true;
  return way !== null && way.includes('#') && way.split('#')[0] === location.href.split('#')[0];
}
