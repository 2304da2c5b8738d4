/**
 * What the page sends to servers by itself. The engine tells it of no answer that nobody reads and nobody may store (seen in 156), as that
 * to an editor which saves and looks at the status alone. The element that shows the page knows of those.
 */
import { REFUSED, type Sent } from '../shared/guest-wire.ts';
import { sharedTime } from '../shared/press-time.ts';
import { report } from './report.ts';

let isExpected = false;

/** From now on nothing is missed. That takes a moment, so whoever waits for a certain request says so before. */
export function expectSent(): void {
  if (!isExpected) report('quib:expects-sent');
  isExpected = true;
}

/** Here `at` is of the document's own clock. Some is told twice. Returns the way to stop. */
export function hearSent(hear: (sent: Sent) => void): () => void {
  expectSent();
  const observer = new PerformanceObserver((list) => {
    for (const { initiatorType, startTime, responseStatus } of list.getEntries() as PerformanceResourceTiming[])
      if (/^(fetch|xmlhttprequest|beacon)$/.test(initiatorType))
        hear({ at: startTime, isBeacon: initiatorType === 'beacon', isRefused: responseStatus >= REFUSED });
  });
  observer.observe({ type: 'resource' });
  const stop = quibHost.on('quib:sent', (told) => {
    const sent = told as Sent;
    hear({ ...sent, at: sent.at - sharedTime(0) });
  });
  return () => {
    observer.disconnect();
    stop();
  };
}
