/** What a site holds of its subscription: the same to its pages and its worker. */
import type { WorkerSubscription } from '../shared/site-worker.ts';

export function subscriptionOf(
  { endpoint, keys, applicationServerKey }: WorkerSubscription,
  unsubscribe: () => Promise<boolean>,
): PushSubscription {
  const bytes = (text: string) => Uint8Array.fromBase64(text, { alphabet: 'base64url' }).buffer;
  const members = {
    endpoint,
    expirationTime: null,
    options: {
      userVisibleOnly: true,
      applicationServerKey: applicationServerKey ? bytes(applicationServerKey) : null,
    },
    getKey: (name: string) => (name === 'p256dh' || name === 'auth' ? bytes(keys[name]) : null),
    toJSON: () => ({ endpoint, expirationTime: null, keys: { ...keys } }),
    unsubscribe,
  };
  // Has the engine's own type, for pages that check. The type's members can only be read on the engine's objects, so ours shadow them.
  const subscription = Object.create(globalThis.PushSubscription?.prototype ?? null);
  for (const [name, value] of Object.entries(members))
    Object.defineProperty(subscription, name, { value, enumerable: true, configurable: true });
  return subscription as PushSubscription;
}

/** The site's public key as a string; sites pass it in various forms. */
export function keyText(key: BufferSource | string | null | undefined): string {
  if (!key) return '';
  if (typeof key === 'string') return key.replace(/=+$/, '').replaceAll('+', '-').replaceAll('/', '_');
  const bytes = ArrayBuffer.isView(key)
    ? new Uint8Array(key.buffer, key.byteOffset, key.byteLength)
    : new Uint8Array(key);
  return bytes.toBase64({ alphabet: 'base64url', omitPadding: true });
}
