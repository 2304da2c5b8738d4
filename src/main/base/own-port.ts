/** Who is serving at a port of this computer. Any of its users can, but only our user's programs are trusted. */
import { readFileSync } from 'node:fs';

/** False while nothing listens there. If the system does not report who owns a port, all count as ours. */
export function isOwnPort(port: number): boolean {
  if (process.platform !== 'linux') return true;
  const place = port.toString(16).toUpperCase().padStart(4, '0');
  // The fields of a line: number, local address and port, remote end, "listens", two queues, timer, retries, user.
  const listener = new RegExp(`^ *\\d+: \\w+:${place} \\w+:0000 0A \\S+ \\S+ +\\w+ +(\\d+) `, 'gm');
  const users = ['/proc/net/tcp', '/proc/net/tcp6'].flatMap((table) =>
    [...read(table).matchAll(listener)].map(([, user]) => Number(user)),
  );
  return users.length > 0 && users.every((user) => user === process.getuid?.());
}

function read(table: string): string {
  try {
    return readFileSync(table, 'latin1');
  } catch {
    return '';
  }
}
