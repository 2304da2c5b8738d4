import { expect, test } from 'vitest';
import { BUILT_IN_THREAT_RULES, type ThreatRule, threatAssessor } from './threats.ts';

const { host, path } = BUILT_IN_THREAT_RULES[0]!;
const listed = (id: string, rule: Partial<ThreatRule> = {}): ThreatRule => ({
  id,
  category: 'malware',
  host: 'bad.test',
  path: '/x',
  ...rule,
});
const assess = threatAssessor([
  listed('again', { host, path }),
  listed('listed'),
  listed('umlaut', { path: '/für dich' }),
]);

test.each([
  [`https://${host}${path}`, 'gsb-test-phishing'],
  [`http://me:secret@${host.toUpperCase()}.:8080//s//phishing%2Ehtml?a=1#b`, 'gsb-test-phishing'],
  ['https://BAD.test./x', 'listed'],
  ['https://bad.test/f%C3%BCr%20dich', 'umlaut'],
  [`https://${host}${path}/`, undefined],
  [`https://${host}${path.toUpperCase()}`, undefined],
  [`https://www.${host}${path}`, undefined],
  ['https://bad.test/x%', undefined],
  ['ftp://bad.test/x', undefined],
  ['bad.test/x', undefined],
])('%s', (address, rule) => expect(assess(address)?.ruleId).toBe(rule));
