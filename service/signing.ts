/** Signs what browsers download from this service, with a key that protects nobody else. */
import { type KeyLike, sign } from 'node:crypto';

/** Browsers that use the local service trust the public half of this key, `LOCAL_SERVICE_KEY`. */
const TEST_KEY = `-----BEGIN PRIVATE KEY-----
MC4CAQAwBQYDK2VwBCIEILhROS0DqNTm0WqlnCheJ3HFofgYgIExwQsxt17ezbYp
-----END PRIVATE KEY-----`;

export type Signed = { version: 1; payload: string; signature: string };

export function signed(content: object, key: KeyLike = TEST_KEY): Signed {
  const payload = Buffer.from(JSON.stringify(content));
  return {
    version: 1,
    payload: payload.toString('base64'),
    signature: sign(null, payload, key).toString('base64'),
  };
}
