/** Runs work that takes long, or that reads what a stranger may have made, outside the main thread, where it can be ended at any time. */
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { Worker } from 'node:worker_threads';

const START = `
const { parentPort, workerData: { file, given } } = require('node:worker_threads');
import(file).then((job) => (job.run ?? job.default.run)(given)).then((answer) => parentPort.postMessage(answer));`;

/**
 * Runs the `run` export of `NAME.thread.ts`, a path relative to src/main. Rejects if it fails or times out. Its temporary files are deleted
 * with it.
 */
export async function runInThread<Given, Answer>(name: string, given: Given, timeoutMs: number): Promise<Answer> {
  const file = import.meta.filename.endsWith('.ts')
    ? join(import.meta.dirname, '..', `${name}.thread.ts`)
    : join(import.meta.dirname, `${basename(name)}.thread.cjs`);
  const folder = await mkdtemp(join(tmpdir(), 'quib-thread-')); // readable only by this user
  const worker = new Worker(START, {
    eval: true,
    workerData: { file: pathToFileURL(file).href, given },
    env: { ...process.env, TMPDIR: folder, TEMP: folder, TMP: folder },
  });
  worker.unref(); // must not keep the browser from quitting
  const { promise, resolve, reject } = Promise.withResolvers<Answer>();
  worker.once('message', resolve);
  worker.once('error', reject);
  worker.once('exit', () => reject(new Error(`${name} exited without a result`)));
  const timer = setTimeout(() => reject(new Error(`${name} took longer than ${timeoutMs} ms`)), timeoutMs);
  try {
    return await promise;
  } finally {
    clearTimeout(timer);
    await worker.terminate();
    await rm(folder, { recursive: true, force: true }).catch(() => {});
  }
}
