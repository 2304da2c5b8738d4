/**
 * Prints only the frame in which something is selected, such as an invoice beside its menu, as the engine itself does for pages that are not
 * embedded. Frames of other processes can't be printed.
 */
import type { PageScripts } from '../../shared/page-scripts.ts';
import type {} from '../printing.ts';

const run: PageScripts['print-selected'] = () => {
  const chosen = focusedIn(window);
  if (chosen === window || chosen.getSelection()?.type !== 'Range') return false;
  for (const copy of globalThis.quibApart?.values() ?? []) copy?.remove(); // they were for the whole page
  globalThis.quibApart = undefined;
  setTimeout(() => chosen.print()); // waits until the dialog is closed
  return true;
};
export default run;

function focusedIn(view: Window): Window {
  const { activeElement } = view.document;
  const inner = activeElement?.matches('iframe, frame') ? (activeElement as HTMLIFrameElement) : null;
  return inner?.contentDocument && inner.contentWindow ? focusedIn(inner.contentWindow) : view;
}
