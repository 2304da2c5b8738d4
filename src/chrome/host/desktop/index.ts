import type { Host } from '../host.ts';
import { ask, tell } from '../vantle.ts';

export const host: Host = {
  ask,
  tell,
  historySize: 8_000_000,
  get bridge() {
    return vantle; // this global comes with the port, after this file has run
  },
  desktop: {
    ask,
    tell,
    get bridge() {
      return vantle;
    },
  },
  phone: null,
};
