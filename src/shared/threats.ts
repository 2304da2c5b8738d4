/** Which addresses are known threats. The main process and every window judge by these rules; no address leaves the machine for it. */
export type ThreatCategory = 'phishing' | 'malware' | 'unwanted-software';
/** `path` is compared with the decoded path of an address, literally. */
export type ThreatRule = { id: string; category: ThreatCategory; host: string; path: string };
export type ThreatVerdict = { action: 'block'; ruleId: string; category: ThreatCategory; host: string };
export type AssessThreat = (address: string) => ThreatVerdict | null;

/** Public pages for testing that this protection works. */
const TEST_HOST = 'testsafebrowsing.appspot.com';
export const BUILT_IN_THREAT_RULES: readonly ThreatRule[] = [
  { id: 'gsb-test-phishing', category: 'phishing', host: TEST_HOST, path: '/s/phishing.html' },
  { id: 'gsb-test-malware', category: 'malware', host: TEST_HOST, path: '/s/malware.html' },
  { id: 'gsb-test-unwanted', category: 'unwanted-software', host: TEST_HOST, path: '/s/unwanted.html' },
];

export const isThreatTestRoute = ({ ruleId }: Pick<ThreatVerdict, 'ruleId'>): boolean =>
  BUILT_IN_THREAT_RULES.some(({ id }) => id === ruleId);

/** The first matching rule counts, and the built-in ones come first. */
export function threatAssessor(listed: readonly ThreatRule[]): AssessThreat {
  const byHost = Map.groupBy([...BUILT_IN_THREAT_RULES, ...listed], ({ host }) => plainHost(host));
  return (address) => {
    const url = URL.parse(address);
    if (!url || !/^https?:$/.test(url.protocol)) return null;
    const host = plainHost(url.hostname);
    const rules = byHost.get(host);
    const path = rules && decodedPath(url.pathname);
    const rule = rules?.find((one) => one.path === path);
    return rule ? { action: 'block', ruleId: rule.id, category: rule.category, host } : null;
  };
}

/** All other hosts are free of threats. */
export const threatHosts = (listed: readonly ThreatRule[]): string[] => [
  ...new Set([...BUILT_IN_THREAT_RULES, ...listed].map(({ host }) => plainHost(host))),
];

export const plainHost = (host: string): string => host.toLowerCase().replace(/\.$/, '');

function decodedPath(path: string): string | null {
  try {
    return decodeURIComponent(path).replace(/\/{2,}/g, '/');
  } catch {
    return null;
  }
}
