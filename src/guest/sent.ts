/**
 * What the page sends to servers by itself and wants an answer to; beacons count its visitors. The engine tells it of no answer that nobody
 * reads and nobody may store (seen in 156), as that to an editor which saves and looks at the status alone. The element that shows the page
 * knows of those.
 */
import { REFUSED, type Sent } from '../shared/guest-wire.ts';
import { SAME_PRESS_MS, sharedTime } from '../shared/press-time.ts';
import { report } from './report.ts';

/** Here, `at` uses the document's own clock. Some requests are reported twice, and early ones may be missed. */
export function hearSent(hear: (sent: Pick<Sent, 'at' | 'isRefused'>) => void): void {
  new PerformanceObserver((list) => {
    for (const { initiatorType, startTime, responseStatus } of list.getEntries() as PerformanceResourceTiming[])
      if (/^(fetch|xmlhttprequest)$/.test(initiatorType)) hear({ at: startTime, isRefused: responseStatus >= REFUSED });
  }).observe({ type: 'resource' });
  hearUploads(hear);
}

/** Like `hearSent`, without requests that only read: many pages keep asking for news. */
export function hearUploads(hear: (sent: Sent) => void): void {
  hearAllUploads((sent) => sent.isBeacon || hear(sent));
}

/** Beacons, too. */
export function hearAllUploads(hear: (sent: Sent) => void): void {
  quibHost.on('quib:sent', (told) => {
    const { at, ...sent } = told as Sent;
    // The window's clock may be behind, and a page may send a request at the very moment of the click.
    hear({ ...sent, at: at - sharedTime(0) + SAME_PRESS_MS });
  });
  report('quib:expects-sent');
}

/** Texts that the page has sent over a WebSocket, and that have arrived. `at` uses the document's own clock. */
export function hearSocketTexts(hear: (at: number, text: string) => void): void {
  quibHost.on('quib:socket-text', (at, text) => hear((at as number) - sharedTime(0), text as string));
}
