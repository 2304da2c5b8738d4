/** What web apps may do with this machine. A window of its own shows that, and the frame only opens the window. */
import { accountWindows, request } from './declared.ts';

export const grantsBridge = {
  commands: { 'app-grants': request<() => { ok: true }>({ from: accountWindows, refused: { ok: true } }) },
} as const;
