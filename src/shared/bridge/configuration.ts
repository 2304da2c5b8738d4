import type { ChromeConfig } from '../records.ts';
import { everyWindow, request } from './declared.ts';

export const configurationBridge = {
  commands: {
    /** Answers with the whole configuration. */
    'set-chrome-config': request<(change: Partial<ChromeConfig>) => ChromeConfig>({ from: everyWindow }),
    'toggle-chrome-config': request<(toggle: { field: 'side' | 'mode' | 'autohide' }) => null>({ from: everyWindow }),
    'set-theme': request<(theme: 'light' | 'dark' | 'system') => null>({ from: everyWindow }),
  },
};
