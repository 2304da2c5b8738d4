import { PassThrough } from 'node:stream';
import { expect, test, vi } from 'vitest';
import { Connection } from './connection.ts';

test("a listener that throws does not affect the engine's other messages", async () => {
  const incoming = new PassThrough();
  const connection = new Connection(new PassThrough(), incoming);
  const thrown = vi.fn();
  vi.stubGlobal('queueMicrotask', (run: () => void) => {
    try {
      run();
    } catch (error) {
      thrown(error);
    }
  });
  connection.listen('page', () => {
    throw new Error('broken');
  });
  const answer = connection.send('Browser.getVersion');
  const said = ['{"method":"Page.event","params":{},"sessionId":"page"}', '{"id":1,"result":{"product":"x"}}'].join(
    '\0',
  );
  incoming.write(said.slice(0, -5));
  incoming.write(`${said.slice(-5)}\0`);
  expect(await answer).toEqual({ product: 'x' });
  expect(thrown).toHaveBeenCalledOnce();
  vi.unstubAllGlobals();
});
