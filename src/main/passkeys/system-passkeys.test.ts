/*
 * Covers when system passkeys are switched on, which requests are refused before they reach the
 * system, and what the page gets back otherwise. The handler runs against a fake `perform`, so
 * nothing here opens a real prompt. `caller` and `request` build a request that passes each check,
 * and a test then spoils just the part it is about.
 */
import { expect, test, vi } from 'vitest';
import type { SystemPasskeys, Window } from '../../platform/index.ts';
import { type Caller, createSystemPasskeyHandler } from './system-passkeys.ts';
import { systemPasskeysEnabled } from './system-rules.ts';

const ORIGIN = 'https://shop.example.com';
const caller = (more: Partial<Caller> = {}): Caller => ({
  callerOrigin: ORIGIN,
  topOrigin: ORIGIN,
  isTopFrame: true,
  trustedOrigin: false,
  focused: true,
  currentOrigin: () => ORIGIN,
  window: () => ({}) as Window,
  ...more,
});
/**
 * `op` stays outside the JSON text, because the handler reads it before it decodes the options.
 */
const request = (publicKey: unknown = {}, op = 'get') => ({ op, json: JSON.stringify({ publicKey }) });

test('system passkeys exist only on macOS, if the build is entitled or the user turns them on', () => {
  const enabled = (platform: NodeJS.Platform, override: string | undefined, entitled: boolean) =>
    systemPasskeysEnabled({ platform, override }, () => entitled);
  // Off macOS, neither the override nor the entitlement helps.
  expect(enabled('linux', '1', true)).toBe(false);
  expect([enabled('darwin', '0', true), enabled('darwin', '1', false), enabled('darwin', undefined, true)]).toEqual([
    false,
    true,
    true,
  ]);
});

// Some rows break two rules at once and so fix their order: an http frame below the top is told
// about the frame, and an unfocused trusted page about the trusted origin.
test.each([
  [request({}, 'list'), {}, 'unknown passkey operation'],
  [request(), { isTopFrame: false, callerOrigin: 'http://x' }, 'passkey requests are only served for the top frame'],
  [request(), { callerOrigin: 'http://x', topOrigin: 'http://x' }, 'passkeys need a secure origin'],
  [request(), { trustedOrigin: true, focused: false }, 'Quib apps use the Vantle passkey authenticator'],
  [request({ rpId: 'other.com' }), {}, `rpId "other.com" is not valid for ${ORIGIN}`],
  [request({ rpId: 'com' }), {}, `rpId "com" is not valid for ${ORIGIN}`],
  [request({ rpId: 'example.com' }), { focused: false }, 'the page is not focused'],
  [request([]), {}, 'malformed passkey options'],
  [request(), { window: () => null }, 'no window to anchor the sheet'],
])('%o is refused: %s', async (wish, more, message) => {
  const perform = vi.fn();
  const handle = createSystemPasskeyHandler({ perform }, () => {});
  expect(await handle(wish, caller(more))).toMatchObject({ ok: false, message });
  expect(perform).not.toHaveBeenCalled();
});

test('requests reach the system one at a time, and the response goes only to the page that asked', async () => {
  const answers: PromiseWithResolvers<Awaited<ReturnType<SystemPasskeys['perform']>>>[] = [];
  const perform = vi.fn<SystemPasskeys['perform']>(() => {
    answers.push(Promise.withResolvers());
    return answers.at(-1)!.promise;
  });
  const handle = createSystemPasskeyHandler({ perform }, () => {});
  // Not awaited: the handler runs up to `perform` at once, so the next request finds it busy.
  // "AQI" decodes to the bytes 1 and 2, while `other` stays as it is because it has a second key.
  const first = handle(request({ challenge: { $b64u: 'AQI' }, other: { $b64u: 'AQI', more: 1 } }), caller());
  expect(await handle(request(), caller())).toMatchObject({
    message: 'another passkey request is already in progress',
  });
  expect(perform.mock.calls[0]![1]).toEqual({ challenge: new Uint8Array([1, 2]), other: { $b64u: 'AQI', more: 1 } });
  answers[0]!.resolve({ success: true, data: 'signed' });
  expect(await first).toEqual({ ok: true, data: 'signed' });

  // Reaching `answers[1]` also shows that the first request released the handler.
  const left = handle(request(), caller({ currentOrigin: () => 'https://elsewhere.com' }));
  answers[1]!.resolve({ success: true, data: 'signed' });
  expect(await left).toMatchObject({ message: 'the page navigated away' });
  const failed = handle(request(), caller());
  // "OddError" is not a known failure name, so the page sees NotAllowedError with the detailed
  // message.
  answers[2]!.resolve({ success: false, error: 'OddError', errorObject: { message: 'odd' } });
  expect(await failed).toEqual({ ok: false, name: 'NotAllowedError', message: 'odd' });
});
