/** Passes passkey requests of ordinary sites on to the operating system, one at a time in the whole browser. */
import { execFileSync } from 'node:child_process';
import { join } from 'node:path';
import type { Sender, SystemPasskeys, Window } from '../../platform/index.ts';
import { isTrustedOrigin, trustOf } from '../../shared/settings.ts';
import { ulog } from '../base/ulog.ts';
import { fields, type Shell } from '../shell/index.ts';
import {
  decodePasskeyOptions,
  failureName,
  hasBrowserPasskeyEntitlement,
  isOperation,
  originHost,
  type PasskeyFailure,
  passkeyFailure,
  requestedRpId,
  systemPasskeyRefusal,
  systemPasskeysEnabled,
  type Wish,
} from './system-rules.ts';

/**
 * The plain fields are fixed when the request arrives; the two functions are called later, since
 * the page or window may be gone by then. The handler itself adds `op`, `rpId` and `busy`.
 */
export type Caller = Omit<Wish, 'op' | 'rpId' | 'busy'> & {
  /** The current origin of the requesting frame. Null if the page or frame is gone. */
  currentOrigin(): string | null;
  /** The window over which the system shows its prompt. */
  window(): Window | null;
};

type Reply = { ok: true; data: unknown } | PasskeyFailure;

/** Forwards pages' passkey requests to the system. Where it takes none, pages keep the engine's implementation. */
export function startSystemPasskeys({ platform, env, development, settings }: Shell): void {
  const { systemPasskeys, channels, sessions } = platform;
  if (!systemPasskeys) return;
  // The entitlement is passed as a function because reading it starts a process. In development it
  // counts as absent without a look, so only the override can turn the feature on.
  const enabled = systemPasskeysEnabled(
    { platform: process.platform, override: env.QUIB_SYSTEM_PASSKEYS },
    () => !development && readBrowserPasskeyEntitlement(),
  );
  const reason = `macOS browser passkey entitlement ${enabled ? 'present or forced' : 'absent'}`;
  ulog('passkeys', `[system-passkeys] ${enabled ? 'enabled' : 'disabled'} (${reason})`);
  if (!enabled) return;
  const handle = createSystemPasskeyHandler(systemPasskeys, (text) => ulog('passkeys', text, {}, 'warn'));
  channels.handle('system-passkeys:request', { pages: 'all', pressed: true }, async (sender, request) => {
    const caller = callerOf(sender, (origin) => isTrustedOrigin(origin, settings));
    // Called before the handler's own checks, so also for a request that they then refuse.
    const isAsked = sender.contents.takePress();
    return JSON.stringify(
      isAsked
        ? await handle(request, caller)
        : passkeyFailure('NotAllowedError', 'each request must follow a click or a key press'),
    );
  });
  sessions.addScript('system-passkeys', [trustOf(settings)], { world: 'page', match: ['https://*'] });
}

/**
 * `busy` belongs to the returned function, so one handler must serve all pages for the limit to
 * hold between them. Nothing is awaited between the check of `busy` and setting it, so two
 * requests can't both get through.
 */
export function createSystemPasskeyHandler(system: SystemPasskeys, log: (text: string) => void) {
  let busy = false;
  return async (request: unknown, caller: Caller): Promise<Reply> => {
    const { op, json } = fields(request);
    const { callerOrigin } = caller;
    let publicKey: Record<string, unknown>;
    // A missing `json` becomes an empty text, which doesn't parse. That, broken JSON, and a
    // `publicKey` that is absent, null or an array all end in the same reply.
    try {
      const options = decodePasskeyOptions(String(json ?? ''));
      if (typeof options.publicKey !== 'object' || !options.publicKey || Array.isArray(options.publicKey))
        throw new Error('no options for passkeys');
      publicKey = options.publicKey as Record<string, unknown>;
    } catch {
      return passkeyFailure('NotSupportedError', 'malformed passkey options');
    }
    const host = originHost(callerOrigin);
    // `op` is still unchecked here. An unknown one is looked up like "create", which does no harm,
    // as the refusal tests `op` first.
    const refusal = systemPasskeyRefusal({ ...caller, op, rpId: requestedRpId(op, publicKey, callerOrigin), busy });
    // `isOperation` narrows the type of `op` for `perform`. An unknown operation always has a
    // refusal, so `refusal!` is never null here.
    if (refusal || !isOperation(op)) {
      log(`[system-passkeys] refused ${op} host=${host}: ${refusal?.message}`);
      return refusal!;
    }
    const window = caller.window();
    if (!window) return passkeyFailure('NotAllowedError', 'no window to anchor the sheet');

    // Set only after the last early return, because only the `finally` below resets it. Set any
    // earlier, one refused request would block all later ones.
    busy = true;
    try {
      const result = await system.perform(op, publicKey, { origin: callerOrigin, window });
      // The prompt can stay open for long. If the page has moved to another origin or is gone
      // (null), even a successful response is dropped, as it was meant for the page that asked.
      if (caller.currentOrigin() !== callerOrigin) return passkeyFailure('NotAllowedError', 'the page navigated away');
      if (result.success) return { ok: true, data: result.data };
      const { error, errorObject } = result;
      log(`[system-passkeys] ${op} failed host=${host}: ${error}${errorObject ? ` (${errorObject.message})` : ''}`);
      return passkeyFailure(failureName(error), errorObject?.message ?? error);
    } catch (error) {
      // The text of an unexpected error goes to the log only; the page gets a fixed message.
      log(`[system-passkeys] ${op} threw host=${host}: ${(error as Error).message}`);
      return passkeyFailure('NotAllowedError', 'the passkey request failed');
    } finally {
      busy = false;
    }
  };
}

function callerOf({ contents, frame }: Sender, isTrusted: (origin: string) => boolean): Caller {
  // An address that can't be parsed gives an empty origin, which equals no https origin, so the
  // request is refused.
  const originOf = (address: string) => URL.parse(address)?.origin ?? '';
  return {
    callerOrigin: frame.origin,
    topOrigin: originOf(contents.url),
    isTopFrame: frame.top,
    trustedOrigin: isTrusted(frame.origin),
    focused: contents.window?.focused === true,
    // The page's address can stand for the frame's, since only requests of the top frame get as
    // far as this call.
    currentOrigin: () => (contents.destroyed ? null : originOf(contents.url)),
    // Comparing with `false` also turns a missing window into null.
    window: () => (contents.window?.destroyed === false ? contents.window : null),
  };
}

/**
 * The probe blocks the main process, for at most this many milliseconds. Running out of time
 * throws and so counts as not entitled.
 */
const PROBE_MS = 5000;

/** The system gives a browser access to all sites' passkeys only if it is signed with this entitlement. */
function readBrowserPasskeyEntitlement(): boolean {
  // Three levels up from the executable: "/Applications/Some.app/Contents/MacOS/Some" gives
  // "/Applications/Some.app".
  const bundle = join(process.execPath, '../../..');
  try {
    return hasBrowserPasskeyEntitlement(
      execFileSync('/usr/bin/codesign', ['-d', '--entitlements', '-', '--xml', bundle], {
        encoding: 'utf8',
        stdio: ['ignore', 'pipe', 'ignore'],
        timeout: PROBE_MS,
      }),
    );
  } catch {
    return false;
  }
}
