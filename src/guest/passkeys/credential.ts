/** The answers of an authenticator, in the form that pages expect. The engine's own objects can't be created by scripts. */

/** Bytes are base64url strings. */
type Made = {
  credentialId: string;
  clientDataJSON: string;
  attachment: 'platform' | null;
  extensions?: Record<string, unknown> | undefined;
};
export type CreatedFields = Made & {
  attestationObject: string;
  authenticatorData: string;
  publicKey: string | null;
  publicKeyAlgorithm: number;
  transports: string[];
};
export type AssertedFields = Made & { authenticatorData: string; signature: string; userHandle: string | null };

export function createdCredential(made: CreatedFields): Credential {
  const { clientDataJSON, attestationObject, authenticatorData, publicKey, publicKeyAlgorithm, transports } = made;
  const response = like(
    globalThis.AuthenticatorAttestationResponse,
    { clientDataJSON: toBytes(clientDataJSON), attestationObject: toBytes(attestationObject) },
    {
      getAuthenticatorData: () => toBytes(authenticatorData),
      getPublicKey: () => (publicKey === null ? null : toBytes(publicKey)),
      getPublicKeyAlgorithm: () => publicKeyAlgorithm,
      getTransports: () => [...transports],
    },
  );
  return credential(made, response, {
    clientDataJSON,
    attestationObject,
    authenticatorData,
    publicKey,
    publicKeyAlgorithm,
    transports,
  });
}

export function assertedCredential(made: AssertedFields): Credential {
  const { clientDataJSON, authenticatorData, signature, userHandle } = made;
  const response = like(globalThis.AuthenticatorAssertionResponse, {
    clientDataJSON: toBytes(clientDataJSON),
    authenticatorData: toBytes(authenticatorData),
    signature: toBytes(signature),
    userHandle: userHandle === null ? null : toBytes(userHandle),
  });
  return credential(made, response, { clientDataJSON, authenticatorData, signature, userHandle });
}

/** Encodes bytes as a base64url string. Any other value gives an empty string. */
export function fromBytes(value: unknown): string {
  const bytes = ArrayBuffer.isView(value)
    ? new Uint8Array(value.buffer, value.byteOffset, value.byteLength)
    : value instanceof ArrayBuffer
      ? new Uint8Array(value)
      : new Uint8Array();
  const text = btoa(Array.from(bytes, (byte) => String.fromCharCode(byte)).join(''));
  return text.replaceAll('+', '-').replaceAll('/', '_').replaceAll('=', '');
}

export const toBytes = (text: string): ArrayBuffer =>
  Uint8Array.from(atob(text.replaceAll('-', '+').replaceAll('_', '/')), (sign) => sign.charCodeAt(0)).buffer;

function credential({ credentialId: id, attachment, extensions }: Made, response: object, json: object): Credential {
  const results = () => (extensions?.credProps ? { credProps: extensions.credProps } : {});
  return like(
    globalThis.PublicKeyCredential,
    { id, rawId: toBytes(id), type: 'public-key', authenticatorAttachment: attachment, response },
    {
      getClientExtensionResults: results,
      toJSON: () => ({
        id,
        rawId: id,
        type: 'public-key',
        authenticatorAttachment: attachment,
        response: json,
        clientExtensionResults: results(),
      }),
    },
  ) as Credential;
}

/** An object of the engine's type whose own fields shadow the type's getters, which would throw. */
function like(type: { prototype: object } | undefined, fields: object, methods: object = {}): object {
  const made = Object.create(type?.prototype ?? Object.prototype) as object;
  for (const [enumerable, members] of [
    [true, fields],
    [false, methods],
  ] as const)
    for (const [name, value] of Object.entries(members)) Object.defineProperty(made, name, { value, enumerable });
  return made;
}
