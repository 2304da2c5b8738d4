/** The shell windows, and what every capability is made of. */
export { type CommandAnswer, type Commands, fields, type ToConfirm, type Routes, type Sent } from './answers.ts';
export { bringToFront } from './bring-to-front.ts';
export type { Capability, End, NativeCaller, NativeChannels, Program } from './capability.ts';
export type {
  PrivateShellSession,
  ProfileShellSession,
  Shell,
  ShellOpenOptions,
  ShellWindowContext,
} from './context.ts';
export { dispatchCommand, isConfirmed } from './dispatch.ts';
export type { Question } from './gate.ts';
export { type Kept, perShell, perWindow } from './kept.ts';
export { shell } from './ready.ts';
export { startCapabilities } from './start-capabilities.ts';
export { tell } from './tell.ts';
export { createShell, namedProfileShellSession } from './unified-shell.ts';
export {
  bringIntoSight,
  currentDisplays,
  resolveWindowViewState,
  sanitizeTabIds,
  sanitizeWindowViewState,
} from './window-state.ts';
