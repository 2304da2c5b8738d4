/** What the main menu shows and changes for the whole program. */
import type { MenuInfo } from '../records.ts';
import { everyWindow, request } from './declared.ts';

export const menuBridge = {
  commands: {
    'menu-info': request<() => MenuInfo>({ from: everyWindow }),
    'make-default-browser': request<() => { ok: boolean; isDefault: boolean }>({ from: everyWindow }),
  },
};
