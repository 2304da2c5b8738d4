/**
 * Windows that the engine opens by itself, without our frame: for links of the chrome page and addresses dropped on it, and for its
 * own shortcuts, which reach it when a page has died or is just leaving for another one. None of them stays.
 */
import type { Connection, Fields } from './connection.ts';
import type { Page } from './page.ts';

export const NEW_TAB = 'chrome://newtab/';
/** The engine's own help, for F1. It is about another browser. */
const HELP = /[?&]p=help&ctx=keyboard$/;
/** A page that was opened without an address may still get one. */
const ADDRESS_MS = 2000;

/** Whether the page is a window that the engine opened on its own. Other pages are embedded, hidden, or part of the print dialog. */
export const isStray = (type: string, url: string): boolean =>
  url.startsWith('devtools:') || ((type === 'page' || type === 'app') && !url.startsWith('chrome://print/'));

/** Closes the page and passes its address on as soon as it is known. */
export function turnBack(
  connection: Connection,
  { sessionId, targetInfo }: Fields,
  opener: Page | null,
  open: (address: string) => void,
): void {
  const close = (address: string) => {
    clearTimeout(timer);
    void connection.send('Target.closeTarget', { targetId: targetInfo.targetId });
    if (address === NEW_TAB || (/^https?:/.test(address) && !HELP.test(address))) open(address);
    else if (address && address !== 'about:blank')
      console.warn(`[windows] closed a window that the engine opened on its own: ${address.split(/[?#]/)[0]}`);
  };
  const timer = setTimeout(close, ADDRESS_MS, targetInfo.url);
  if (targetInfo.url && targetInfo.url !== 'about:blank') return close(targetInfo.url);
  connection.listen(sessionId, (method, { url }) => {
    if (method === 'Page.frameStartedNavigating' && /^https?:/.test(url)) close(url);
  });
  void connection.send('Page.enable', {}, sessionId);
  void connection.send('Runtime.runIfWaitingForDebugger', {}, sessionId);
  // The opener is blocked in "window.open" until it is told to continue (seen in 156).
  if (opener?.target) void connection.send('Runtime.runIfWaitingForDebugger', {}, opener.target.sessionId);
}
