/** What web apps can do with this computer. A separate window shows that; the frame only opens the window. */
import { accountWindows, request } from './declared.ts';

export const grantsBridge = {
  commands: { 'app-grants': request<() => { ok: true }>({ from: accountWindows, refused: { ok: true } }) },
} as const;
