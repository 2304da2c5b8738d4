import { once } from 'node:events';
import { createServer, type AddressInfo } from 'node:net';
import { expect, test } from 'vitest';
import { isOwnPort } from './own-port.ts';

test.each(['127.0.0.1', '::1'])('a port on %s counts as ours only while our process listens on it', async (address) => {
  const server = createServer().listen(0, address);
  await once(server, 'listening');
  const { port } = server.address() as AddressInfo;
  expect(isOwnPort(port)).toBe(true);
  server.close();
  await once(server, 'close');
  expect(isOwnPort(port)).toBe(process.platform !== 'linux');
});
