import { createContext, runInContext } from 'node:vm';
import { expect, test, vi } from 'vitest';
import { BINDING } from '../../shared/host-wire.ts';
import type { Connection } from './connection.ts';
import { Frames } from './frames.ts';

test('an iframe that moved to another process is still heard', async () => {
  const receive = vi.fn();
  const connection = { send: async () => ({ executionContextId: 7 }) } as unknown as Connection;
  const frames = new Frames(
    connection,
    receive,
    () => {},
    () => [],
  );
  const speak = () =>
    frames.called('new', { name: BINDING, executionContextId: 7, payload: '["send",0,"quib:title",["A"]]' });
  await frames.committed('new', { id: 'f1', url: 'https://a.test/', securityOrigin: 'https://a.test' }, false);
  frames.removed('old', 'f1');
  speak();
  frames.removed('new', 'f1');
  speak();
  expect(receive).toHaveBeenCalledOnce();
});

test('a document that started before our script was registered gets the script late', async () => {
  const world = createContext({});
  const send = async (method: string, { expression }: { expression?: string }) => {
    if (method !== 'Runtime.evaluate') return { executionContextId: 7 };
    try {
      runInContext(expression!, world);
      return {};
    } catch (error) {
      return { exceptionDetails: error };
    }
  };
  const frames = new Frames(
    { send } as unknown as Connection,
    () => {},
    () => {},
    () => [],
    null,
    '(globalThis.quibConnect = () => (globalThis.isConnected = true))',
  );
  await frames.committed('one', { id: 'f1', url: 'https://a.test/', securityOrigin: 'https://a.test' }, true);
  await expect.poll(() => world.isConnected).toBe(true);
});
