/** Callers other than the frame, and the calls that they make. */
export {
  asksUntil,
  type Caller,
  type CallerOf,
  type DeviceCaller,
  type PageCaller,
  type TaskCaller,
} from './caller.ts';
export { type Answer, Dispatcher, type Follow } from './dispatcher.ts';
export { Refusal } from './refusal.ts';
