/** A thread of its own: making the engine of a hundred thousand rules takes seconds, and the windows must not wait. */
import { parentPort, workerData } from 'node:worker_threads';
import { FiltersEngine } from '@ghostery/adblocker';

const texts = workerData as string[];
const bytes = FiltersEngine.parse(texts.join('\n'), { enableOptimizations: false }).serialize();
parentPort!.postMessage(bytes);
