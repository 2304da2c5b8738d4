/** Pages of the user's own apps that take reports themselves, and what they say to each. */
import type { Contents } from '../../platform/index.ts';
import { APP_EVENT } from '../shell/index.ts';

export type FeedbackResult = { requestId: string; ok: boolean; error?: string };
type Taker = { acks: boolean; waiting: Map<string, (result: FeedbackResult) => void> };

const ACKNOWLEDGE_MS = 30_000;
const takers = new WeakMap<Contents, Taker>();

/** Records that the page accepts reports, for as long as its document lives. */
export function registerTaker(page: Contents, acks: boolean): void {
  const known = takers.get(page);
  if (known) return void (known.acks = acks);
  takers.set(page, { acks, waiting: new Map() });
  const forget = () => {
    for (const stop of stops) stop();
    const waiting = takers.get(page)?.waiting ?? new Map();
    takers.delete(page);
    for (const [requestId, settle] of waiting)
      settle({ requestId, ok: false, error: 'The page closed before accepting the report.' });
  };
  const stops = [
    page.on('committed', ({ mainFrame, sameDocument }) => mainFrame && !sameDocument && forget()),
    page.on('destroyed', forget),
  ];
}

export const takesFeedback = (page: Contents): boolean => takers.has(page);

export function completeFeedback(page: Contents, result: FeedbackResult): void {
  takers.get(page)?.waiting.get(result.requestId)?.(result);
}

/** Sends the report to the site. Null if it was accepted, else the reason why not. */
export async function deliver(
  page: Contents,
  report: { text: string; type: string; screenshotBase64: string },
  { limitMs = ACKNOWLEDGE_MS } = {},
): Promise<string | null> {
  const taker = takers.get(page);
  const origin = URL.parse(page.url)?.origin;
  if (!taker || !origin) return 'The page could not receive the report.';
  const requestId = crypto.randomUUID();
  const { promise, resolve } = Promise.withResolvers<FeedbackResult>();
  const limit = setTimeout(
    () => resolve({ requestId, ok: false, error: 'The site did not acknowledge the report.' }),
    limitMs,
  );
  taker.waiting.set(requestId, resolve);
  page.sendToOrigin(origin, APP_EVENT, { event: 'feedback.submit', data: { ...report, requestId } });
  if (!taker.acks) resolve({ requestId, ok: true });
  const { ok, error } = await promise;
  clearTimeout(limit);
  taker.waiting.delete(requestId);
  return ok ? null : error || 'The site did not accept the report.';
}
