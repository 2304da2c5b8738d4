/** What a publisher has signed: {version: 1, payload, signature}, both in base64. The key is ed25519, in PEM form. */
import { verify } from 'node:crypto';

export type NotSigned = 'invalid-envelope' | 'invalid-signature';

/** The signed bytes, or the reason why they are rejected. */
export function openSigned(envelope: unknown, publicKey: string): Buffer | NotSigned {
  const { version, payload, signature } = (envelope ?? {}) as Record<string, unknown>;
  if (version !== 1 || typeof payload !== 'string' || typeof signature !== 'string') return 'invalid-envelope';
  const [signed, proof] = [Buffer.from(payload, 'base64'), Buffer.from(signature, 'base64')];
  if (signed.length === 0 || proof.length === 0) return 'invalid-envelope';
  return isSignedBy(publicKey, signed, proof) ? signed : 'invalid-signature';
}

function isSignedBy(publicKey: string, signed: Buffer, signature: Buffer): boolean {
  try {
    return verify(null, signed, publicKey, signature);
  } catch {
    return false;
  }
}
