/** Who calls the main process from elsewhere than the frame, and what becomes of it. */
export type { Caller, CallerOf, DeviceCaller, PageCaller, TaskCaller } from './caller.ts';
export { type Answer, Dispatcher, type Follow } from './dispatcher.ts';
export { Refusal } from './refusal.ts';
