import { setBackgroundEnabled } from '../background/index.ts';
import type { Capability } from '../shell/index.ts';
import { rehydrateBootWorkers } from './boot-workers.ts';

export const daemon: Capability = {
  name: 'boot workers',
  start: (shell) => rehydrateBootWorkers((enabled) => setBackgroundEnabled(shell, enabled)),
};
