/**
 * What web apps can do with this computer. A separate window shows that; the frame only opens the window. Only the first account's apps can
 * do anything here, and what they did is nobody else's business.
 */
import { defaultWindows, request } from './declared.ts';

export const grantsBridge = {
  commands: { 'app-grants': request<() => { ok: true }>({ from: defaultWindows, refused: { ok: true } }) },
} as const;
