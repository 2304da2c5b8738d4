/**
 * The capabilities of the main process in the order in which they start. A part that others do not depend on may fail: the
 * browser then starts without it and the log says so.
 */
import { rehydrateBootWorkers } from '../daemon/boot-workers.ts';
import { downloadsPart } from '../downloads/index.ts';
import { gestureGuard } from '../guard/index.ts';
import { setBackgroundEnabled } from './background.ts';
import type { Main } from './ready.ts';
import { log } from '../base/ulog.ts';

export type Part = {
  name: string;
  /** Registers channels, joins the shell with `shell.addPart`, starts timers. Only a promise that is returned is waited for. */
  start(main: Main): void | Promise<void>;
};

const PARTS: Part[] = [
  { name: 'gesture guard', start: ({ shell }) => shell.addPart(gestureGuard(shell)) },
  { name: 'downloads', start: ({ shell }) => shell.addPart(downloadsPart(shell)) },
  { name: 'boot workers', start: () => rehydrateBootWorkers(setBackgroundEnabled) },
];

export async function startParts(main: Main): Promise<void> {
  for (const { name, start } of PARTS) {
    try {
      await start(main);
    } catch (error) {
      log(`${name} could not start:`, (error as Error).message);
      console.error(error);
    }
  }
}
