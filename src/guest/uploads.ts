/** Files that the user gives to the page: whether they are being sent right now, and whether they have arrived. */
import { UPLOADS_EVENT } from '../shared/guest-wire.ts';
import type { Place } from './writing/written.ts';
import { report } from './report.ts';
import { hearUploads } from './sent.ts';

declare global {
  /** Whether the page has sent a file since the user chose one in this field. Only defined once they have clicked a field for files. */
  var quibHasSentFile: ((field: Place) => boolean) | undefined;
  /** Whether the page shows files that it was given and has not sent yet. Defined together with the other one. */
  var quibHoldsFiles: (() => boolean) | undefined;
}

/** A single file is chosen again quickly, and pages that only show or convert one never send it. */
const LEAST_FILES = 2;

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
  const taken: { at: number; names: string[] }[] = [];
  let sentAt = -1;
  const watch = () => {
    if (globalThis.quibHasSentFile) return;
    globalThis.quibHoldsFiles = () => {
      const waiting = taken.filter(({ at }) => at > sentAt).flatMap(({ names }) => names);
      const page = waiting.length >= LEAST_FILES ? document.body.textContent : '';
      return waiting.filter((name) => page.includes(name)).length >= LEAST_FILES;
    };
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
    if (event.type !== 'input' && event.type !== 'drop') return;
    const field = isForFiles(target) ? (target as HTMLInputElement) : null;
    const files = event.type === 'drop' ? (event as DragEvent).dataTransfer?.files : field?.files;
    const names = Array.from(files ?? [], ({ name }) => name);
    if (names.length === 0) return;
    const at = performance.now();
    // Pages with a list of their own take the files out of the field, so that more can be chosen.
    setTimeout(() => {
      const isInField = field?.isConnected && field.files?.length && field.checkVisibility();
      if (isInField || (event.type === 'drop' && !event.defaultPrevented)) return;
      taken.push({ at, names });
      report('quib:written');
    });
  };
  for (const name of ['click', 'dragenter', 'input', 'drop'])
    addEventListener(name, hear, { capture: true, passive: true });
}

const isForFiles = (target?: EventTarget): boolean => target instanceof HTMLInputElement && target.type === 'file';
