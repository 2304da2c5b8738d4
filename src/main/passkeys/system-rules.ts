/** When a page of any site may use the passkeys of the operating system. */
import type { SystemPasskeyRequest } from '../../shared/passkeys.ts';

export type PasskeyFailure = { ok: false; name: string; message: string };
/**
 * All that the decision depends on, gathered beforehand, so that `systemPasskeyRefusal` needs no
 * window or page. `op` is unknown because it comes straight from the page.
 */
export type Wish = {
  op: unknown;
  callerOrigin: string;
  topOrigin: string;
  isTopFrame: boolean;
  trustedOrigin: boolean;
  rpId: string;
  focused: boolean;
  busy: boolean;
};

const KNOWN_FAILURES = ['NotAllowedError', 'SecurityError', 'AbortError', 'InvalidStateError', 'NotSupportedError'];

export const passkeyFailure = (name: string, message: string): PasskeyFailure => ({ ok: false, name, message });
/**
 * Pages see only the names listed above: "AbortError" stays, "OddError" becomes "NotAllowedError".
 */
export const failureName = (error: string): string => (KNOWN_FAILURES.includes(error) ? error : 'NotAllowedError');

/** `override`, from the user's environment: "0" means never, "1" even without the system's permission. */
export function systemPasskeysEnabled(
  { platform, override }: { platform: NodeJS.Platform; override: string | undefined },
  isEntitled: () => boolean,
): boolean {
  // Decided first, so that `isEntitled` isn't called where its answer couldn't matter.
  if (override === '0' || platform !== 'darwin') return false;
  return override === '1' || isEntitled();
}

export function hasBrowserPasskeyEntitlement(xml: string): boolean {
  // The value must directly follow its key, apart from white space; a key followed by `<false/>`
  // doesn't count.
  return /<key>\s*com\.apple\.developer\.web-browser\.public-key-credential\s*<\/key>\s*<true\s*\/>/.test(xml);
}

/** Why the request is refused, or null. */
export function systemPasskeyRefusal(wish: Wish): PasskeyFailure | null {
  // The first broken rule gives the message, so the order decides what a page learns when several
  // are broken.
  const { callerOrigin, rpId } = wish;
  if (!isOperation(wish.op)) return passkeyFailure('NotSupportedError', 'unknown passkey operation');
  // A frame inside the page is refused even if it has the page's own origin.
  if (!wish.isTopFrame || callerOrigin !== wish.topOrigin)
    return passkeyFailure('NotAllowedError', 'passkey requests are only served for the top frame');
  if (!callerOrigin.startsWith('https://')) return passkeyFailure('SecurityError', 'passkeys need a secure origin');
  if (wish.trustedOrigin) return passkeyFailure('NotAllowedError', 'Quib apps use the Vantle passkey authenticator');
  if (!isWithin(originHost(callerOrigin), rpId))
    return passkeyFailure('SecurityError', `rpId "${rpId}" is not valid for ${callerOrigin}`);
  if (!wish.focused) return passkeyFailure('NotAllowedError', 'the page is not focused');
  if (wish.busy) return passkeyFailure('NotAllowedError', 'another passkey request is already in progress');
  return null;
}

export const isOperation = (op: unknown): op is SystemPasskeyRequest['op'] => op === 'get' || op === 'create';
export const originHost = (origin: string): string => URL.parse(origin)?.hostname ?? '';

/**
 * The site's name for its passkeys: the one the page gives, or its own host. The system itself checks for domains shared by unrelated
 * sites.
 */
export function requestedRpId(op: unknown, publicKey: Record<string, unknown>, callerOrigin: string): string {
  // The name is at the top level for "get" but inside `rp` for "create". If it is empty or not a
  // string, the host takes its place.
  const named = op === 'get' ? publicKey.rpId : (publicKey.rp as { id?: unknown } | undefined)?.id;
  return typeof named === 'string' && named ? named : originHost(callerOrigin);
}

export function decodePasskeyOptions(json: string): Record<string, unknown> {
  // JSON can't hold bytes, so they arrive as an object whose only key is "$b64u": {"$b64u":"AQI"}
  // becomes the bytes 1 and 2. With a second key it stays an ordinary object.
  const options: unknown = JSON.parse(json, (_name, value: unknown) => {
    if (typeof value !== 'object' || value === null || Array.isArray(value)) return value;
    // The default `[]` lets an empty object through, with `name` undefined.
    const [[name, text] = [], ...more] = Object.entries(value);
    return name === '$b64u' && typeof text === 'string' && more.length === 0
      ? new Uint8Array(Buffer.from(text, 'base64url'))
      : value;
  });
  if (typeof options !== 'object' || options === null || Array.isArray(options))
    throw new Error('passkey options must be an object');
  return options as Record<string, unknown>;
}

function isWithin(host: string, rpId: string): boolean {
  // Host names from `URL` are in lower case, so the page's name must be too before they are
  // compared.
  const name = rpId.toLowerCase();
  // The dot before the name keeps "ample.com" from matching "example.com". Requiring one inside it
  // rejects "com", which "shop.example.com" does end with.
  return name.includes('.') && (host === name || host.endsWith(`.${name}`));
}
