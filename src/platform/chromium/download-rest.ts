/**
 * Requests the rest of a file over a new connection. When the computer changes its network, the engine waits for the old connection for
 * eight minutes (seen in 156), and has no way to give it up. The answer is changed to look like a whole file, so that the engine saves it.
 */
import { setTimeout as delay } from 'node:timers/promises';
import { toEngineAddress } from '../../shared/own-address.ts';
import type { Fields, Send } from './connection.ts';
import type { HiddenPages } from './hidden-pages.ts';
import type { Page } from './page.ts';
import type { PartitionSession } from './session.ts';

/** `from`: the first byte that is wanted. `total`: the size of the whole file. */
export type Rest = { url: string; from: number; total: number };

/** A server that does not answer in this time is not there. */
const ANSWER_MS = 20_000;

/** Resolves when the engine has begun to save the rest, or when none comes. For the rest, see `DownloadHost`. */
export async function requestRest(
  hidden: HiddenPages,
  session: PartitionSession,
  rest: Rest,
  opened: (page: Page) => Promise<void>,
): Promise<boolean> {
  const page = await hidden.open({ session, savesFiles: true });
  let came: 'rest' | 'whole' | null = null;
  try {
    const { target } = page;
    if (!target) return true;
    const begun = opened(page);
    const send: Send = (method, params) => target.connection.send(method, params, target.sessionId);
    page.holdRequests = (params) => {
      const isAnswer = params.responseStatusCode !== undefined || params.responseErrorReason;
      if (isAnswer) came = take(send, rest, params);
      else ask(send, rest, params);
    };
    const every = { urlPattern: '*', resourceType: 'Document' } as const;
    await send('Fetch.enable', { patterns: [every, { ...every, requestStage: 'Response' }] });
    const begin = async () => {
      await send('Page.navigate', { url: toEngineAddress(rest.url) });
      if (came === 'rest') await begun; // without its page, it would begin unnoticed
    };
    await Promise.race([begin(), delay(ANSWER_MS, null, { ref: false })]);
    return came !== 'whole';
  } finally {
    page.close();
  }
}

function ask(send: Send, { from }: Rest, { requestId, request }: Fields): void {
  const headers = Object.entries({ ...request.headers, Range: `bytes=${from}-` });
  void send('Fetch.continueRequest', {
    requestId,
    headers: headers.map(([name, value]) => ({ name, value: String(value) })),
  });
}

function take(
  send: Send,
  { from, total }: Rest,
  { requestId, responseStatusCode: status, responseHeaders = [] }: Fields,
): 'rest' | 'whole' | null {
  const valueOf = (wanted: string) => responseHeaders.find(({ name }: Fields) => name.toLowerCase() === wanted)?.value;
  const isRest = valueOf('content-range') === `bytes ${from}-${total - 1}/${total}` && !valueOf('content-encoding');
  if (status >= 300 && status < 400) {
    void send('Fetch.continueRequest', { requestId });
    return null;
  }
  if (status !== 206 || !isRest) {
    void send('Fetch.failRequest', { requestId, errorReason: 'Aborted' });
    return status === 200 && Number(valueOf('content-length')) === total ? 'whole' : null;
  }
  const replaced = ['content-range', 'content-disposition', 'accept-ranges'];
  void send('Fetch.continueResponse', {
    requestId,
    responseCode: 200,
    responseHeaders: [
      ...responseHeaders.filter(({ name }: Fields) => !replaced.includes(name.toLowerCase())),
      { name: 'content-disposition', value: 'attachment; filename="rest"' },
    ],
  });
  return 'rest';
}
