/** What a page's passkey call becomes on its way to the authenticator. Bytes are base64url text without padding. */
/** The page no longer wants what it has asked for. */
export const PASSKEYS_ABORTED = 'passkeys:aborted';

export type PasskeyCreateRequest = {
  clientDataJSON: string;
  rpId: string;
  rpName: string;
  originHost: string;
  user: { id: string; name: string; displayName: string };
  pubKeyCredParams: { type: string; alg: number }[];
  residentKey: string;
  userVerification: string;
  excludeCredentials: string[];
  attestation: string;
};
export type PasskeyCreateResult = {
  credentialId: string;
  attestationObject: string;
  authenticatorData: string;
  /** SubjectPublicKeyInfo. */
  publicKeyDER: string;
  transports: string[];
};

export type PasskeyGetRequest = {
  clientDataJSON: string;
  rpId: string;
  originHost: string;
  mediation: string;
  /** Empty: the passkey of the site that was used last. */
  allowCredentials: string[];
  userVerification: string;
};
export type PasskeyAssertion = {
  credentialId: string;
  authenticatorData: string;
  signature: string;
  userHandle: string | null;
};

export type PasskeyChoice = { credentialId: string; userName: string; userDisplayName: string; lastUsed: number };

/** `json`: the options that a page gave, its bytes as `{ $b64u: text }`. */
export type SystemPasskeyRequest = { op: 'get' | 'create'; json: string };
