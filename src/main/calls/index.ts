/** Callers other than the frame, and the calls that they make. */
export type { Caller, CallerOf, DeviceCaller, PageCaller, TaskCaller } from './caller.ts';
export { type Answer, Dispatcher, type Follow } from './dispatcher.ts';
export { Refusal } from './refusal.ts';
