import type { PasswordSuggestion } from '../records.ts';
import { accountWindows, type Refused, request } from './declared.ts';

/** A private window has no saved passwords, neither on the disk nor in memory. */
const later = request<() => null>({ from: accountWindows, refused: null, absent: null });

export const passwords = {
  routes: {
    'vantle:passwords:list': later,
    'vantle:passwords:generation-policy': later,
    'vantle:passwords:set-generation-policy': later,
    'vantle:passwords:save': later,
    'vantle:passwords:generate': later,
    'vantle:passwords:delete': later,
    'vantle:passwords:reveal': later,
    'vantle:passwords:capture': later,
    'vantle:passwords:generate-for-page': later,
    'vantle:passwords:generate-from-suggestion': request<(suggestion: PasswordSuggestion) => Refused | null>({
      from: accountWindows,
      absent: null,
    }),
    'vantle:passwords:autofill': later,
    'vantle:passwords:export': later,
    'vantle:passwords:import-preview': later,
    'vantle:passwords:import-commit': later,
    'vantle:passwords:import-undo': later,
    'vantle:passwords:chromium-import-preview': later,
    'vantle:passwords:chromium-import-commit': later,
    'vantle:passwords:breach-check': later,
    'vantle:passwords:breach-cancel': later,
  },
};
