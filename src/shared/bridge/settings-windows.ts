/** Opens the small windows that hold settings of the whole program. */
import { everyWindow, request } from './declared.ts';

export const settingsWindowsBridge = {
  commands: {
    'http-cache-settings': request<() => { ok: true }>({ from: everyWindow }),
    'remote-desktops': request<() => { ok: true }>({ from: everyWindow }),
    'background-tasks': request<() => { ok: true }>({ from: everyWindow }),
  },
};
