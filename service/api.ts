/** The requests that the browser itself makes: JSON {input} posted with the sign-in token, answered as {result}. */
import { THREAT_LIST_PATH } from '../src/shared/settings.ts';
import type { AppItems } from './app-items.ts';
import { catalogue, dockIcon } from './apps.ts';
import { breachRange } from './breaches.ts';
import type { DeviceSockets } from './device-socket.ts';
import type { Exchange } from './listen.ts';
import { voiceList, voicePreview } from './speech.ts';
import type { Account, Store } from './store.ts';
import { threatList } from './threat-list.ts';

/** `body` is the text of `bytes`. */
export type Call = Exchange & {
  body: string;
  bytes: Buffer;
  store: Store;
  devices: DeviceSockets;
  items: AppItems;
  name: string;
  subdomain: string;
};

type Answer = (call: Call, input: Record<string, unknown>, account: Account | undefined) => unknown;

/** Returning `undefined` means: not signed in. */
const answers: Record<string, Answer> = {
  accountMenu: (_call, _input, account) =>
    account && {
      userId: account.userId,
      name: account.name,
      creditsUsd: account.creditsUsd,
      subscribed: account.subscribed,
      billingState: billingState(account),
      searchEngineId: account.searchEngineId,
    },
  userUpdate: ({ store }, { searchEngine, name }, account) => {
    if (!account) return undefined;
    if (typeof searchEngine === 'string') account.searchEngineId = searchEngine;
    store.save();
    const newName = typeof name === 'string' ? name.trim().slice(0, 80) : '';
    return { ok: !newName || store.rename(account, newName) };
  },
  // The code of an app's "Get the browser" link, which contains the app's name.
  consumeInstallIntent: ({ name }, { code }) => {
    const app = catalogue(name).find(({ appId }) => appId === code);
    return { openUrl: app?.url ?? null };
  },
  errorLogCaptureNoAuth: () => ({ ok: true }),
  perfSnapshotCaptureNoAuth: () => ({ ok: true }),
  feedbackReportCreateNoAuth: () => ({ ok: true }),
};

export const billingState = ({ creditsUsd }: Account): 'ok' | 'lowBalance' | 'outOfBalance' =>
  creditsUsd <= 0 ? 'outOfBalance' : creditsUsd < 1 ? 'lowBalance' : 'ok';

const NO_OPERATION = 'There is no such operation.';
/** Requests from the reader and web apps, by name. */
const operation = (op: unknown, origin: string) => (op === 'voiceList' ? voiceList(origin) : null);

/** The same requests over a device's socket, on which the browser names the app that sent them. */
export function proxyRequest(service: string, { op }: { op?: unknown }): unknown {
  const answer = operation(op, `https://${service}`);
  if (!answer) throw new Error(NO_OPERATION);
  return answer;
}

/** Returns false if the address is not one of the browser's requests. */
export async function answerApi(call: Call): Promise<boolean> {
  const { url, request, response, body, store, name } = call;
  const json = (status: number, value: unknown) => {
    response
      .writeHead(status, { 'content-type': 'application/json', 'cache-control': 'no-store' })
      .end(JSON.stringify(value));
    return true;
  };
  if (url.pathname.startsWith('/api/')) {
    const command = url.pathname.slice(5);
    const answer = Object.hasOwn(answers, command) ? answers[command] : undefined;
    if (!answer) return false;
    if (request.method !== 'POST') return json(405, { error: 'Use POST.' });
    const input = readInput(body);
    if (!input) return json(400, { error: 'The body must be JSON of the form {"input": {…}}.' });
    const result = answer(call, input, store.account(request.headers.authorization?.replace(/^Bearer /, '')));
    return result === undefined ? json(401, { error: 'Please sign in.' }) : json(200, { result });
  }
  if (url.pathname === '/request') {
    if (!store.account(request.headers.authorization?.replace(/^Bearer /, '')))
      return json(401, { error: 'Please sign in.' });
    const answer = operation(JSON.parse(body || '{}').op, url.origin);
    return answer ? json(200, answer) : json(400, { error: NO_OPERATION });
  }
  const voice = /^\/voices\/([\w-]+)\.wav$/.exec(url.pathname);
  const preview = voice && (await voicePreview(voice[1]!));
  if (preview) {
    response.writeHead(200, { 'content-type': 'audio/wav', 'access-control-allow-origin': '*' }).end(preview);
    return true;
  }
  if (url.pathname === '/v1/appstore/list')
    return json(200, {
      apps: catalogue(name).map(({ appId, title, icon, url: address }) => ({ appId, title, icon, url: address })),
    });
  if (url.pathname === '/ext/deny-list.json') return json(200, []);
  const range = /^\/breach-range\/([0-9A-F]{5})$/.exec(url.pathname);
  if (range) {
    response.writeHead(200, { 'content-type': 'text/plain' }).end(breachRange(range[1]!));
    return true;
  }
  if (url.pathname === THREAT_LIST_PATH) return json(200, JSON.parse(threatList()));
  const icon = /^\/dock-icons\/cat-(\d\d)\.webp$/.exec(url.pathname);
  const picture = icon && (await dockIcon(Number(icon[1])));
  if (!picture) return false;
  response
    .writeHead(200, {
      'content-type': 'image/svg+xml',
      'cache-control': 'max-age=86400',
      'cross-origin-resource-policy': 'cross-origin',
      'access-control-allow-origin': '*',
    })
    .end(picture);
  return true;
}

function readInput(body: string): Record<string, unknown> | null {
  try {
    const { input } = JSON.parse(body) as { input?: unknown };
    return typeof input === 'object' && input !== null ? (input as Record<string, unknown>) : null;
  } catch {
    return null;
  }
}
