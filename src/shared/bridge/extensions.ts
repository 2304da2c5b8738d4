import type { ExtensionListState } from '../records.ts';
import { accountWindows, request } from './declared.ts';

type Done = { ok: boolean; reason?: string };

export const extensionsBridge = {
  commands: {
    'ext-list': request<() => ExtensionListState>({
      from: accountWindows,
      refused: { installed: [], states: {}, manifests: {} },
    }),
    /** The user clicked the button of an extension that has no popup. */
    'ext-action-click': request<(extension: { bundleId: string }) => Done>({ from: accountWindows }),
    /** An image of the extension as a data URL; null if there is none. */
    'ext-icon': request<(icon: { bundleId: string; path: string }) => string | null>({
      from: accountWindows,
      refused: null,
    }),
    /** The extension's popup is about to open, or has closed: its files can be loaded while it is open. */
    'ext-popup': request<(popup: { bundleId: string; open: boolean }) => Done>({ from: accountWindows }),
    'ext-set-enabled': request<(choice: { bundleId: string; enabled: boolean }) => Done>({ from: accountWindows }),
    'ext-remove': request<(extension: { bundleId: string }) => Done>({ from: accountWindows }),
  },
};
