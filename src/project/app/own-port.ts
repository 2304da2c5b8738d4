/** Who serves at a port of this machine. Any of its users can listen at a port that has become free, or at the port's other address. */
import { once } from 'node:events';
import { readFile } from 'node:fs/promises';
import { connect, createServer, type Server } from 'node:net';

const LISTENS = '0A';

/** Whether all programs that listen at the port run as this user. Where the system does not say, they count as such. */
export async function isOwnPort(port: number): Promise<boolean> {
  const tables = await Promise.all(
    ['tcp', 'tcp6'].map((name) => readFile(`/proc/net/${name}`, 'utf8').catch(() => '')),
  );
  const end = `:${port.toString(16).toUpperCase().padStart(4, '0')}`;
  const users = tables
    .flatMap((table) => table.split('\n').slice(1))
    .map((line) => line.trim().split(/\s+/))
    .filter(([, local, , state]) => local?.endsWith(end) && state === LISTENS)
    .map(([, , , , , , , user]) => Number(user));
  return (
    tables.every((table) => table === '') || (users.length > 0 && users.every((user) => user === process.getuid?.()))
  );
}

/**
 * The engine tries "localhost" at `::1` first. Where the server at this port listens at 127.0.0.1 alone, we take `::1` and lead to that
 * server, so that nobody else can have the address. Null when somebody has it already, or the machine has no `::1`.
 */
export async function holdOtherAddress(port: number): Promise<Server | null> {
  const server = createServer((from) => {
    const to = connect(port, '127.0.0.1');
    from.on('error', () => to.destroy()).on('close', () => to.destroy());
    to.on('error', () => from.destroy()).on('close', () => from.destroy());
    from.pipe(to).pipe(from);
  });
  try {
    await once(server.listen({ port, host: '::1', ipv6Only: true }), 'listening');
    return server.unref();
  } catch {
    return null;
  }
}
