import { createServer, type Socket } from 'node:net';
import { expect, test, vi } from 'vitest';
import { SocketBridge } from './socket-bridge.ts';

const EVERY_BYTE = String.fromCharCode(...Array(256).keys());
const ends = new Set<() => void>();
const life = (end: () => void) => {
  ends.add(end);
  return () => void ends.delete(end);
};

test('all bytes are forwarded, and late listeners get everything from the start', async () => {
  const bridge = new SocketBridge();
  const { id, port } = await bridge.listen(0, life);
  expect(id).toBe('srv1');
  await expect(bridge.listen(port, life)).rejects.toThrow('EADDRINUSE');
  const client = bridge.connect('127.0.0.1', port, life);
  expect(client).toBe('s3');
  await bridge.write(client, EVERY_BYTE);
  const accepted = await new Promise<string>((resolve) => bridge.connections(id)!.follow(resolve));

  bridge.close(id); // its connections stay open
  const heard = { [client]: '', [accepted]: '' };
  const stop = bridge.socket(accepted)!.data.follow((data) => {
    heard[accepted] += data;
  });
  await vi.waitFor(() => expect(heard[accepted]).toBe(EVERY_BYTE));
  stop();
  await bridge.write(client, 'while nobody listens');
  bridge.end(client);
  bridge.socket(accepted)!.data.follow((data) => {
    heard[accepted] += data;
  });
  await bridge.socket(accepted)!.closed;
  await vi.waitFor(() => expect(heard[accepted]).toBe(`${EVERY_BYTE}while nobody listens`));
  await bridge.write(client, 'too late');
  await vi.waitFor(() => expect(ends.size).toBe(0));
});

test('a slow reader pauses the sender, in both directions', async () => {
  const bridge = new SocketBridge();
  const other = Promise.withResolvers<Socket>();
  const server = createServer({ allowHalfOpen: true }, other.resolve).listen(0, '127.0.0.1');
  await new Promise((resolve) => server.once('listening', resolve));
  const id = bridge.connect('127.0.0.1', (server.address() as { port: number }).port, life);
  const peer = await other.promise;
  server.close();

  const sent = bridge.write(id, 'x'.repeat(16e6));
  const settled = vi.fn();
  void sent.then(settled);
  const all = 16e6;
  peer.write(Buffer.alloc(all, 'y'));
  await expect(vi.waitFor(() => expect(peer.writableLength).toBe(0), 300)).rejects.toThrow();
  expect(settled).not.toHaveBeenCalled();
  peer.resume();
  await sent;
  let size = 0;
  bridge.socket(id)!.data.follow((data) => {
    size += data.length;
  });
  await vi.waitFor(() => expect(size).toBe(all), 25_000);
  for (const end of ends) end();
  await bridge.socket(id)!.closed;
});

test('a refused connection reports the reason and closes', async () => {
  const bridge = new SocketBridge();
  const { id, port } = await bridge.listen(undefined, life);
  bridge.close(id);
  const socket = bridge.socket(bridge.connect('127.0.0.1', port, life))!;
  expect(await socket.connected).toBe(false);
  expect((await socket.failed)?.message).toContain('ECONNREFUSED');
  await socket.closed;
});
