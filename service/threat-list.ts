/** The signed threat list: a few pages of the test sites, and a key that protects nobody else. */
import { sign } from 'node:crypto';
import type { ThreatRule } from '../src/shared/threats.ts';

/** Its public half is what a browser with the local service trusts, `LOCAL_THREAT_LIST_KEY`. */
const TEST_KEY = `-----BEGIN PRIVATE KEY-----
MC4CAQAwBQYDK2VwBCIEILhROS0DqNTm0WqlnCheJ3HFofgYgIExwQsxt17ezbYp
-----END PRIVATE KEY-----`;
const DAY_MS = 24 * 60 * 60 * 1000;

const RULES: ThreatRule[] = (['phishing', 'malware', 'unwanted-software'] as const).map((category) => ({
  id: `local-${category}`,
  category,
  host: 'beta.test',
  path: `/threat/${category}`,
}));

export type Payload = {
  sequence: number;
  generatedAt: number;
  expiresAt: number;
  rules: ThreatRule[];
};

/** A new one each day. */
export function threatList(change: Partial<Payload> = {}): string {
  const generatedAt = Math.floor(Date.now() / DAY_MS) * DAY_MS;
  const content: Payload = {
    sequence: generatedAt / DAY_MS,
    generatedAt,
    expiresAt: generatedAt + 7 * DAY_MS,
    rules: RULES,
    ...change,
  };
  const payload = Buffer.from(JSON.stringify({ version: 1, ...content }));
  return JSON.stringify({
    version: 1,
    payload: payload.toString('base64'),
    signature: sign(null, payload, TEST_KEY).toString('base64'),
  });
}
