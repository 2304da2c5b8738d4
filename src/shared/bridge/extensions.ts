import type { ExtensionListState } from '../records.ts';
import { accountWindows, later, request } from './declared.ts';

export const extensions = {
  commands: {
    'ext-list': request<() => ExtensionListState>({
      from: accountWindows,
      refused: { installed: [], states: {}, manifests: {} },
      absent: null,
    }),
    'ext-action-click': later(accountWindows),
    'ext-set-enabled': later(accountWindows),
    'ext-remove': later(accountWindows),
  },
};
