/**
 * Work of web apps that continues without a page: a script in its own process. A task belongs to the site that started it, whose pages,
 * other tasks, and devices find it by its id.
 */
import { z } from 'zod';
import { call, everyKind, topic } from '../declared.ts';

/** "error": it did not exit normally. */
export type TaskStatus = 'starting' | 'running' | 'exited' | 'error';
export type TaskRecord = {
  id: string;
  kind: string;
  label: string;
  origin: string;
  status: TaskStatus;
  /** Milliseconds since the epoch. */
  startedAt: number;
  /** The script: a URL on the task's own site, or a file that the site may read. */
  entry: string;
  params?: unknown;
};
/** The events of a task: its own, and finally "exit". */
export type TaskEvent = { event: string; data?: unknown };

/** A task can do whatever Node can, so it needs the permission to run Node. The call's handler checks that. */
const rule = { from: everyKind, accounts: 'first', grant: null } as const;
const takes = () => z.record(z.string(), z.unknown());

export const taskCalls = {
  'task.start': call<{ id: string }>()({ ...rule, takes }),
  'task.enum': call<{ tasks: TaskRecord[] }>()({ ...rule, takes: () => z.unknown() }),
  'task.call': call<unknown>()({ ...rule, takes }),
  'task.stop': call<{ stopped: true }>()({ ...rule, takes }),
};

/** The key is a task's id. Starts with the event "snapshot" if the task has reported its state. */
export const taskTopics = { 'task.event': topic<TaskEvent>()(rule) };
