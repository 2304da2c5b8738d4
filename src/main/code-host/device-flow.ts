/** Signs in a device that has no page of its own: the user enters a code elsewhere, and we keep asking until that is done. */
import { http } from '../base/http.ts';

export type DeviceStart = { deviceCode: string; userCode: string; verifyUrl: string; interval: number };
type Reply = Record<string, unknown>;

const DEVICE_GRANT = 'urn:ietf:params:oauth:grant-type:device_code';
const SLOWER_BY = 5;
/** In seconds, for code hosts that specify no interval. */
const INTERVAL = 5;
const MOST_FAILURES = 5;

export async function httpJson(address: string, body: object, signal?: AbortSignal): Promise<Reply> {
  const reply = await http(address, {
    method: 'POST',
    headers: { Accept: 'application/json', 'Content-Type': 'application/json' },
    body: JSON.stringify(body),
    ...(signal && { signal }),
  });
  return Object(reply.json()) as Reply;
}

/** Null if the code host returns no code. */
export async function startDeviceFlow(
  codeHost: string,
  client: { client_id: string; scope: string },
): Promise<DeviceStart | null> {
  const reply = await httpJson(`${codeHost}/login/device/code`, client);
  const text = (value: unknown) => (typeof value === 'string' ? value : '');
  const { interval } = reply;
  const deviceCode = text(reply.device_code);
  return deviceCode
    ? {
        deviceCode,
        userCode: text(reply.user_code),
        verifyUrl: text(reply.verification_uri) || `${codeHost}/login/device`,
        interval: typeof interval === 'number' ? interval : INTERVAL,
      }
    : null;
}

/** Rejects if the user declines, the code expires, or the code host stays unreachable. */
export async function pollDeviceToken(
  {
    post,
    sleep,
  }: { post(body: { device_code: string; grant_type: string }): Promise<Reply>; sleep(ms: number): Promise<unknown> },
  { deviceCode, interval }: Pick<DeviceStart, 'deviceCode' | 'interval'>,
): Promise<string> {
  let failures = 0;
  for (;;) {
    await sleep(interval * 1000);
    let reply: Reply;
    try {
      reply = await post({ device_code: deviceCode, grant_type: DEVICE_GRANT });
      failures = 0;
    } catch (error) {
      // The user may need minutes, and the network may drop out briefly during that time.
      if (++failures === MOST_FAILURES) throw error;
      interval += SLOWER_BY;
      continue;
    }
    const { access_token: token, error } = reply;
    if (typeof token === 'string') return token;
    if (error === 'slow_down') interval = typeof reply.interval === 'number' ? reply.interval : interval + SLOWER_BY;
    else if (error !== 'authorization_pending') throw new Error(`device-flow: ${error ?? 'unknown error'}`);
  }
}
