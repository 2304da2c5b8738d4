/** Passkeys of the operating system, for the pages of all other sites. */
import type { SystemPasskeyRequest } from '../../shared/passkeys.ts';
import type { PageHost } from '../../shared/quib-host.ts';
import { answerPasskeys } from './container.ts';
import { assertedCredential, createdCredential, fromBytes } from './credential.ts';

type Data = {
  credentialId: string;
  clientDataJSON: string;
  extensions?: Record<string, unknown>;
  authenticatorData: string;
  signature: string;
  userHandle?: string;
  attestationObject: string;
  authData: string;
  publicKey?: string;
  publicKeyAlgorithm: number;
  transports?: string[];
};
type Reply = { ok: true; data: Data } | { ok: false; name?: string; message?: string };

export function offerSystemPasskeys(host: PageHost): void {
  if (!globalThis.CredentialsContainer) return;
  const ask = async (op: SystemPasskeyRequest['op'], publicKey: object, mediation: unknown): Promise<Data> => {
    const request: SystemPasskeyRequest = { op, json: JSON.stringify(encode({ publicKey, mediation })) };
    const reply = JSON.parse(String(await host.invoke('system-passkeys:request', request))) as Reply;
    if (reply.ok) return reply.data;
    const { name = 'NotAllowedError', message = 'The operation either timed out or was not allowed.' } = reply;
    throw new DOMException(message, name);
  };
  answerPasskeys(
    {
      async create(publicKey, { mediation }) {
        const { authData, publicKey: key = null, transports = [], ...data } = await ask('create', publicKey, mediation);
        return createdCredential({
          ...data,
          authenticatorData: authData,
          publicKey: key,
          transports,
          attachment: null,
        });
      },
      async get(publicKey, { mediation }) {
        const { userHandle = null, ...data } = await ask('get', publicKey, mediation);
        return assertedCredential({ ...data, userHandle, attachment: null });
      },
    },
    ({ mediation }) => mediation !== 'conditional',
  );
  PublicKeyCredential.isUserVerifyingPlatformAuthenticatorAvailable = async () => true;
}

/** Encodes what JSON can't: bytes become a special record, and functions are dropped. */
function encode(value: unknown): unknown {
  if (value instanceof ArrayBuffer || ArrayBuffer.isView(value)) return { $b64u: fromBytes(value) };
  if (Array.isArray(value)) return value.map(encode);
  if (typeof value !== 'object' || value === null) return typeof value === 'function' ? undefined : value;
  return Object.fromEntries(Object.entries(value).map(([name, member]) => [name, encode(member)]));
}
