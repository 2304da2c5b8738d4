/** The browser windows, and what every capability is built from. */
export { type CommandAnswer, type Commands, fields, type Routes, type Sent, type ToConfirm } from './answers.ts';
export type { AppCalls, AppTopics } from './app-calls.ts';
export { bringToFront } from './bring-to-front.ts';
export type { Capability, End, Program } from './capability.ts';
export type {
  Shell,
  ShellOpenOptions,
  ShellWindowContext,
} from './context.ts';
export { type Asked, dispatchCommand, isConfirmed } from './dispatch.ts';
export type { Question } from './gate.ts';
export { attachPageOver } from './guests.ts';
export { type Kept, perIdentity, perShell, perWindow } from './kept.ts';
export { profileOf, shell } from './ready.ts';
export { sendTypedTo } from './shell-window.ts';
export { siteLife } from './site-life.ts';
export { startCapabilities } from './start-capabilities.ts';
export { tell } from './tell.ts';
export { APP_EVENT, tellApps } from './tell-apps.ts';
export { createShell } from './unified-shell.ts';
export {
  bringIntoSight,
  currentDisplays,
  resolveWindowViewState,
  sanitizeTabIds,
  sanitizeWindowViewState,
} from './window-state.ts';
