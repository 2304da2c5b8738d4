import { once } from 'node:events';
import { connect, createServer, type Server } from 'node:net';

/**
 * The engine resolves "localhost" to `::1` first. If the server at this port listens only on 127.0.0.1, we take `::1` and forward to it, so
 * that no other program can claim the address. Null if it is already taken, or the machine has no `::1`.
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
