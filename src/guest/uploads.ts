/** Files that the user gives to the page: whether they are being sent right now, and whether they have arrived. */
import { UPLOADS_EVENT } from '../shared/guest-wire.ts';
import type { Place } from './writing/written.ts';
import { hearUploads } from './sent.ts';

declare global {
  /** Whether the page has sent a file since the user chose one in this field. Only defined once they have clicked a field for files. */
  var quibHasSentFile: ((field: Place) => boolean) | undefined;
}

let uploads = false;

export const isUploading = (): boolean => uploads;

/** The field can be in a same-site frame. */
export const hasSentFile = (field: Place): boolean =>
  (field.ownerDocument.defaultView as typeof globalThis | null)?.quibHasSentFile?.(field) === true;

/** The element that shows the page sees the uploads of all its frames, and tells the main one. */
export function hearOfUploads(): void {
  addEventListener(UPLOADS_EVENT, (event) => {
    uploads = (event as CustomEvent<boolean>).detail;
  });
}

/** Many pages send a file as soon as they have it, so their requests are watched from the click on. */
export function noteFiles(): void {
  const given = new WeakMap<EventTarget, number>();
  let sentAt = -1;
  const watch = () => {
    if (globalThis.quibHasSentFile) return;
    globalThis.quibHasSentFile = (field) => (given.get(field) ?? Number.POSITIVE_INFINITY) <= sentAt;
    hearUploads(({ at, isRefused, hasFile }) => {
      if (hasFile && !isRefused) sentAt = Math.max(sentAt, at);
    });
  };
  const hear = (event: Event) => {
    const [target] = event.composedPath();
    if (event instanceof DragEvent ? !event.dataTransfer?.types.includes('Files') : !isForFiles(target)) return;
    watch();
    if (event.type === 'input') given.set(target!, performance.now());
  };
  for (const name of ['click', 'dragenter', 'input']) addEventListener(name, hear, { capture: true, passive: true });
}

const isForFiles = (target?: EventTarget): boolean => target instanceof HTMLInputElement && target.type === 'file';
