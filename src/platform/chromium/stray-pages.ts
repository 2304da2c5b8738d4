/** Links of the chrome page, and addresses dropped on it, which the engine would open in a plain window of its own. */
import type { Connection, Fields } from './connection.ts';
import type { Page } from './page.ts';

/** Closes the page and hands its address on, as soon as it is known. */
export function turnBack(
  connection: Connection,
  { sessionId, targetInfo }: Fields,
  opener: Page | null,
  open: (address: string) => void,
): void {
  const close = (address: string) => {
    void connection.send('Target.closeTarget', { targetId: targetInfo.targetId });
    open(address);
  };
  if (/^https?:/.test(targetInfo.url)) return close(targetInfo.url);
  connection.listen(sessionId, (method, { url }) => {
    if (method === 'Page.frameStartedNavigating' && /^https?:/.test(url)) close(url);
  });
  void connection.send('Page.enable', {}, sessionId);
  void connection.send('Runtime.runIfWaitingForDebugger', {}, sessionId);
  // The opener stands still in "window.open" until it is told to go on (seen in 156).
  if (opener?.target) void connection.send('Runtime.runIfWaitingForDebugger', {}, opener.target.sessionId);
}
