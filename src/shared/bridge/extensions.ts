import type { ExtensionListState } from '../records.ts';
import { accountWindows, unanswered, request } from './declared.ts';

export const extensionsBridge = {
  commands: {
    'ext-list': request<() => ExtensionListState>({
      from: accountWindows,
      refused: { installed: [], states: {}, manifests: {} },
      absent: null,
    }),
    'ext-action-click': unanswered(accountWindows),
    'ext-set-enabled': unanswered(accountWindows),
    'ext-remove': unanswered(accountWindows),
  },
};
