/** The filter lists at work in this process, for questions that no window can answer. Heavy: loaded when blocking is on. */
import { basename, extname, join } from 'node:path';
import { Worker } from 'node:worker_threads';
import { FiltersEngine, Request } from '@ghostery/adblocker';

export type Engine = {
  /** What the windows work with. */
  readonly bytes: Uint8Array;
  blocks(url: string, sourceUrl: string, type: 'document' | 'other'): boolean;
};

/** Throws for bytes that another version wrote, or that are damaged. */
export function openEngine(bytes: Uint8Array): Engine {
  const engine = FiltersEngine.deserialize(bytes);
  return {
    bytes,
    blocks(url, sourceUrl, type) {
      const { match, redirect } = engine.match(Request.fromRawDetails({ url, sourceUrl, type }));
      return match || redirect !== undefined;
    },
  };
}

export function compile(texts: string[]): Promise<Uint8Array> {
  const file = import.meta.filename;
  const worker = new Worker(join(import.meta.dirname, `compile-lists${extname(basename(file))}`), {
    workerData: texts,
  });
  worker.unref();
  return new Promise((resolve, reject) => {
    worker.once('message', resolve).once('error', reject);
    worker.once('exit', () => reject(new Error('The filter lists could not be read.')));
  });
}
