import type { ExtensionListState } from '../records.ts';
import { accountWindows, request } from './declared.ts';

type Done = { ok: boolean; reason?: string };

export const extensionsBridge = {
  commands: {
    'ext-list': request<() => ExtensionListState>({
      from: accountWindows,
      refused: { installed: [], states: {}, manifests: {} },
    }),
    /** The user pressed the button of an extension that has no popup. */
    'ext-action-click': request<(extension: { bundleId: string }) => Done>({ from: accountWindows }),
    /** A picture of the extension as a data address; null when there is none. */
    'ext-icon': request<(icon: { bundleId: string; path: string }) => string | null>({
      from: accountWindows,
      refused: null,
    }),
    /** The extension's popup is about to be shown, or was closed: its files can be loaded meanwhile. */
    'ext-popup': request<(popup: { bundleId: string; open: boolean }) => Done>({ from: accountWindows }),
    'ext-set-enabled': request<(choice: { bundleId: string; enabled: boolean }) => Done>({ from: accountWindows }),
    'ext-remove': request<(extension: { bundleId: string }) => Done>({ from: accountWindows }),
  },
};
