/**
 * Web sites for tests and for trying things out. "alpha.test" and "beta.test" (with any subdomains) serve the same pages as
 * two different sites, plain and secure; "/" lists them. "bad.test" has a certificate that nobody should accept, and nothing
 * answers at "closed.test".
 */
import { makeAuthority, makeCertificate } from '../../service/certificate.ts';
import { type Exchange, listen } from '../../service/listen.ts';
import type { LocalHost } from '../../src/shared/local-hosts.ts';
import { answer } from './pages.ts';

export type Visit = { url: string; method: string; cookie: string; body: string };
export type Sites = {
  hosts: LocalHost[];
  /** All requests so far. A page that was not reloaded has one visit. */
  visits: Visit[];
  visitsOf(path: string): Visit[];
  /** The next request for a path, including its query if given; call this before the step that causes it. */
  next(path: string): Promise<Visit>;
  /** While set, every request ends without an answer, as in a tunnel. */
  away: boolean;
  close(): Promise<void>;
};

/** `modern`: use HTTP/2, like most real sites. */
export async function startSites({ modern = false } = {}): Promise<Sites> {
  const authority = { name: 'Test sites', ...makeAuthority('Test sites') };
  const stranger = { name: 'A stranger', ...makeAuthority('A stranger') };
  const names = ['alpha.test', 'beta.test'];
  const visits: Visit[] = [];
  const counts = new Map<string, number>();
  const waiting = new Map<string, (visit: Visit) => void>();
  const respond = async (exchange: Exchange) => {
    const { url, request } = exchange;
    if (sites.away) return void request.socket.destroy();
    let body = '';
    for await (const chunk of request.setEncoding('utf8')) body += chunk as string;
    const visit = { url: url.href, method: request.method ?? 'GET', cookie: request.headers.cookie ?? '', body };
    visits.push(visit);
    for (const path of [url.pathname, url.pathname + url.search]) {
      waiting.get(path)?.(visit);
      waiting.delete(path);
    }
    const count = (counts.get(visit.url) ?? 0) + 1;
    counts.set(visit.url, count);
    await answer(exchange, visit, count);
  };
  const good = await listen(
    'alpha.test',
    makeCertificate(
      names.flatMap((name) => [name, `*.${name}`]),
      authority,
    ),
    authority.certificate,
    respond,
    { modern },
  );
  const bad = await listen('bad.test', makeCertificate(['bad.test'], stranger), authority.certificate, respond);
  const sites: Sites = {
    visits,
    away: false,
    next: (path) => new Promise((resolve) => waiting.set(path, resolve)),
    visitsOf: (path) => visits.filter(({ url }) => new URL(url).pathname === path),
    hosts: [
      ...names.map((name) => ({ ...good.host, name })),
      { ...bad.host, spki: '' },
      { ...good.host, name: 'closed.test', port: 1, plainPort: 1, spki: '' },
    ],
    close: async () => void (await Promise.all([good.close(), bad.close()])),
  };
  return sites;
}

if (import.meta.main) {
  const { hosts } = await startSites();
  console.log(
    `Open https://alpha.test in a browser started like this:\n  QUIB_LOCAL_HOSTS='${JSON.stringify(hosts)}' npm start`,
  );
  process.stdin.resume();
}
