/** Notes that a frame can't be printed, and what to print in its place. */
import type { PageScripts } from '../../shared/page-scripts.ts';
import { copyFrame } from '../frame-copy.ts';
import type {} from '../printing.ts';

declare global {
  /** The frame that the main process has just found. */
  var quibFrame: HTMLElement;
}

const run: PageScripts['print-copy'] = async (markup) => {
  const frame = globalThis.quibFrame;
  const copy = markup === null ? null : copyFrame(frame, markup);
  (globalThis.quibApart ??= new Map()).set(frame, copy);
  await Promise.all([...(copy?.contentDocument?.images ?? [])].map((picture) => picture.decode().catch(() => {})));
};
export default run;
