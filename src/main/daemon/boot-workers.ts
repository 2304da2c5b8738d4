/** Background workers that web apps want back at every start. They keep the browser alive without a window. */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { quibDir } from '../base/paths.ts';

export type BootWorkerEntry = { origin: string; path: string };

const file = () => join(quibDir(), 'boot-workers.json');

export function loadBootWorkers(read: () => string = () => readFileSync(file(), 'utf8')): BootWorkerEntry[] {
  try {
    const list: unknown = JSON.parse(read());
    return Array.isArray(list)
      ? list.filter((item) => typeof item?.origin === 'string' && typeof item.path === 'string')
      : [];
  } catch {
    return []; // none were ever asked for
  }
}

/** No host runs such workers yet, so none is started; whoever asked for one still finds the browser in the background. */
export function rehydrateBootWorkers(setBackgroundEnabled: (enabled: boolean) => void): void {
  if (loadBootWorkers().length > 0) setBackgroundEnabled(true);
}
