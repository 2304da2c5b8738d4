import type { PasswordSuggestion } from '../records.ts';
import { accountWindows, type Refused, request } from './declared.ts';

/** A private window has no saved passwords, neither on the disk nor in memory. */
const unanswered = request<() => null>({ from: accountWindows, refused: null, absent: null });

export const passwordsBridge = {
  routes: {
    'vantle:passwords:list': unanswered,
    'vantle:passwords:generation-policy': unanswered,
    'vantle:passwords:set-generation-policy': unanswered,
    'vantle:passwords:save': unanswered,
    'vantle:passwords:generate': unanswered,
    'vantle:passwords:delete': unanswered,
    'vantle:passwords:reveal': unanswered,
    'vantle:passwords:capture': unanswered,
    'vantle:passwords:generate-for-page': unanswered,
    'vantle:passwords:generate-from-suggestion': request<(suggestion: PasswordSuggestion) => Refused | null>({
      from: accountWindows,
      absent: null,
    }),
    'vantle:passwords:autofill': unanswered,
    'vantle:passwords:export': unanswered,
    'vantle:passwords:import-preview': unanswered,
    'vantle:passwords:import-commit': unanswered,
    'vantle:passwords:import-undo': unanswered,
    'vantle:passwords:chromium-import-preview': unanswered,
    'vantle:passwords:chromium-import-commit': unanswered,
    'vantle:passwords:breach-check': unanswered,
    'vantle:passwords:breach-cancel': unanswered,
  },
};
