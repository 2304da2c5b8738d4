/** What a page's passkey call becomes on its way to the authenticator. Bytes are base64url text without padding. */
/** The page has canceled its request. */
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
  /** Empty: the site's most recently used passkey. */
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

/** `json`: the options provided by a page, with binary values as `{ $b64u: text }`. */
export type SystemPasskeyRequest = { op: 'get' | 'create'; json: string };
