import type { ChromeConfig } from '../records.ts';
import { everyWindow, request } from './declared.ts';

export const configurationBridge = {
  commands: {
    /** The updated settings reach every affected window through "vantle:state", as always. */
    'set-chrome-config': request<(change: Partial<ChromeConfig>) => null>({ from: everyWindow }),
    'toggle-chrome-config': request<(toggle: { field: 'side' | 'mode' | 'autohide' }) => null>({ from: everyWindow }),
    'set-theme': request<(theme: 'light' | 'dark' | 'system') => null>({ from: everyWindow }),
  },
};
