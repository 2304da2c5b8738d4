/** The site where people keep their code, as far as a browser needs it: a device shows a code, and its owner enters the code here. */
import { randomBytes } from 'node:crypto';
import type { Call } from './api.ts';
import { isOwnUser } from './own-user.ts';
import { html } from './pages.ts';

type Waiting = { userCode: string; until: number; askedAt: number; token: string | null; isRefused: boolean };

/** Seconds that a device waits between checks whether its code was entered. The device is this machine, so it may check often. */
const INTERVAL = 1;
const LASTS_MS = 15 * 60_000;
const DEVICE_GRANT = 'urn:ietf:params:oauth:grant-type:device_code';
/** Letters used in codes: none that look like a digit or another letter. */
const LETTERS = 'BCDFGHJKLMNPQRSTVWXZ';

const waiting = new Map<string, Waiting>();
/** Codes issued to apps after a sign-in. Each can be exchanged for one token. */
const codes = new Set<string>();
const newToken = () => `code_${randomBytes(20).toString('hex')}`;

/** Returns false if the address does not belong to this site. */
export async function answerCodeHost(call: Call): Promise<boolean> {
  const { url, subdomain, request } = call;
  // The sign-in window closes as soon as it is redirected to this address, so nothing needs to answer there.
  if (!subdomain && url.pathname === '/githubCallback')
    return go(call, `http://127.0.0.1/github/callback${url.search}`);
  if (subdomain !== 'code') return false;
  const isSent = request.method === 'POST';
  if (url.pathname === '/login/device') return devicePage(call, isSent);
  if (url.pathname === '/login/oauth/authorize') return signInPage(call, isSent);
  if (!isSent) return false;
  if (url.pathname === '/login/device/code') return json(call, begin(url.origin));
  if (url.pathname === '/login/oauth/access_token') return json(call, poll(JSON.parse(call.body || '{}')));
  return false;
}

function begin(origin: string) {
  for (const [device, { until }] of waiting) if (until < Date.now()) waiting.delete(device);
  const device = randomBytes(20).toString('hex');
  const letters = [...randomBytes(8)].map((byte) => LETTERS[byte % LETTERS.length]).join('');
  const userCode = `${letters.slice(0, 4)}-${letters.slice(4)}`;
  const now = Date.now();
  waiting.set(device, { userCode, until: now + LASTS_MS, askedAt: now, token: null, isRefused: false });
  return {
    device_code: device,
    user_code: userCode,
    verification_uri: `${origin}/login/device`,
    expires_in: LASTS_MS / 1000,
    interval: INTERVAL,
  };
}

function poll({ device_code: device, grant_type: grant, code }: Record<string, string>) {
  if (code && codes.delete(code)) return { access_token: newToken(), token_type: 'bearer' };
  const one = waiting.get(device ?? '');
  if (grant !== DEVICE_GRANT || !one || one.until < Date.now()) return { error: 'expired_token' };
  const isEarly = Date.now() - one.askedAt < INTERVAL * 900;
  one.askedAt = Date.now();
  if (one.isRefused) return { error: 'access_denied' };
  if (isEarly) return { error: 'slow_down', interval: INTERVAL + 5 };
  if (!one.token) return { error: 'authorization_pending' };
  waiting.delete(device!);
  return { access_token: one.token, token_type: 'bearer' };
}

async function devicePage(call: Call, isSent: boolean): Promise<boolean> {
  const form = new URLSearchParams(call.body);
  const code = form
    .get('code')
    ?.toUpperCase()
    .replace(/[^A-Z]/g, '');
  const one = [...waiting.values()].find(({ userCode }) => userCode.replace('-', '') === code);
  if (!isSent || !one || !isOwnUser(call.request.socket))
    return html(call, 'Connect a device', 'device', { problem: isSent ? 'No device is showing this code.' : '' });
  one.isRefused = form.has('refuse');
  if (!one.isRefused) one.token = newToken();
  return html(call, 'Connect a device', 'device-done', {
    outcome: one.isRefused ? 'The device was denied.' : 'The device is connected.',
  });
}

/** The web sign-in for apps: afterwards, the user returns to the app's page with a code. */
async function signInPage(call: Call, isSent: boolean): Promise<boolean> {
  if (!isSent || !isOwnUser(call.request.socket)) return html(call, 'Sign in', 'authorize');
  const code = randomBytes(10).toString('hex');
  codes.add(code);
  const state = call.url.searchParams.get('state') ?? '';
  const session = `user_session=${randomBytes(10).toString('hex')}; Path=/; Secure; HttpOnly; SameSite=Lax`;
  return go(call, `https://${call.name}/githubCallback?${new URLSearchParams({ code, state })}`, session);
}

function go({ response }: Call, location: string, cookie?: string): boolean {
  response.writeHead(303, { location, ...(cookie && { 'set-cookie': cookie }) }).end();
  return true;
}

function json({ response }: Call, value: unknown): boolean {
  response
    .writeHead(200, { 'content-type': 'application/json', 'cache-control': 'no-store' })
    .end(JSON.stringify(value));
  return true;
}
