/** A name that is served on this machine instead of being looked up: the local service, and test sites. It covers its subdomains. */
export type LocalHost = {
  name: string;
  address: string;
  /** The port on this machine that serves the host's port 443. */
  port: number;
  /** The port on this machine that serves the host's port 80. */
  plainPort?: number;
  /** The authority that signed its certificate, as PEM text. */
  ca: string;
  /** Base64 SHA-256 of the certificate's public key: the only key that the engine accepts without a known authority. */
  spki: string;
};

/** Rules for the engine's switch "--host-resolver-rules", which takes them joined by commas. */
export const resolverRules = (hosts: LocalHost[]): string[] =>
  hosts.flatMap(({ name, address, port, plainPort }) =>
    [name, `*.${name}`].flatMap((host) => [
      `MAP ${host}:443 ${address}:${port}`,
      ...(plainPort ? [`MAP ${host}:80 ${address}:${plainPort}`] : []),
    ]),
  );

/** Parses "QUIB_LOCAL_HOSTS": a JSON list, set by whatever serves names for this run, such as a test. */
export function readLocalHosts(text: string | undefined): LocalHost[] {
  if (!text) return [];
  try {
    const hosts = JSON.parse(text) as LocalHost[];
    if (hosts.every(({ name, address, port }) => name && address && port > 0)) return hosts;
  } catch {
    /* said below */
  }
  throw new Error('QUIB_LOCAL_HOSTS must be a JSON list of hosts.');
}
