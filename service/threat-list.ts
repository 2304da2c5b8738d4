/** The signed threat list: a few pages of the test sites. */
import type { ThreatRule } from '../src/shared/threats.ts';
import { signed } from './signing.ts';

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

/** The list gets a new number every day. */
export function threatList(change: Partial<Payload> = {}): string {
  const generatedAt = Math.floor(Date.now() / DAY_MS) * DAY_MS;
  const content: Payload = {
    sequence: generatedAt / DAY_MS,
    generatedAt,
    expiresAt: generatedAt + 7 * DAY_MS,
    rules: RULES,
    ...change,
  };
  return JSON.stringify(signed({ version: 1, ...content }));
}
