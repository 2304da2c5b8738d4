/**
 * Where an account's history is kept: in files of the main process, which are read once and then answered from memory. What is deleted
 * there is gone. The engine's storage keeps old values for a long time, so whatever earlier versions left in it is moved here.
 */
import { host } from '#host';
import { type PageStorage, pageStorage } from './storage.ts';

export function historyStorage(prefix: string): PageStorage {
  const before = pageStorage();
  const { desktop } = host;
  if (!before.isLasting || !desktop) return before;
  const values = new Map<string, string>();
  let written: Promise<unknown> = Promise.resolve();
  const write = (name: string, text: string | null) => {
    written = desktop.bridge.invoke('write-history', { name, text }).catch(console.error);
    return written;
  };
  const read = async () => {
    const files = (await desktop.bridge.invoke('read-history')) ?? {};
    for (const [name, text] of Object.entries(files)) if (!values.has(name)) values.set(name, text);
    for (const key of before.keys().filter((name) => name.startsWith(prefix))) {
      const text = before.getItem(key)!;
      if (!values.has(key)) {
        values.set(key, text);
        await write(key, text);
      }
      before.removeItem(key);
    }
  };
  return {
    name: before.name,
    isLasting: true,
    loaded: read(),
    written: () => written,
    keys: () => [...values.keys()],
    getItem: (key) => values.get(key) ?? null,
    setItem(key, value) {
      values.set(key, value);
      void write(key, value);
    },
    removeItem(key) {
      if (values.delete(key)) void write(key, null);
    },
    onChange: (listener) =>
      desktop.bridge.onHistoryWritten(({ name, text }) => {
        if (text === null) values.delete(name);
        else values.set(name, text);
        listener(name);
      }),
  };
}
