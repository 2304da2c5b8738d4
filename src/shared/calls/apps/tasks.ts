/**
 * Work of web apps that continues without a page: a script in its own process. A task belongs to the site that started it, whose pages,
 * other tasks, and devices find it by its id.
 */
import { z } from 'zod';
import { call, everyKind, topic } from '../declared.ts';

/** "error": it ended in another way than by itself and in order. */
export type TaskStatus = 'starting' | 'running' | 'exited' | 'error';
export type TaskRecord = {
  id: string;
  kind: string;
  label: string;
  origin: string;
  status: TaskStatus;
  /** Milliseconds since the epoch. */
  startedAt: number;
  /** The script: an address of the task's own site, or a file that the site may read. */
  entry: string;
  params?: unknown;
};
/** What a task tells: its own events, and "exit" at last. */
export type TaskEvent = { event: string; data?: unknown };

/** A task can do what Node can do, so it needs the right to run Node. Whoever answers the call looks for that right. */
const rule = { from: everyKind, accounts: 'first', grant: null } as const;
const takes = () => z.record(z.string(), z.unknown());

export const taskCalls = {
  'task.start': call<{ id: string }>()({ ...rule, takes }),
  'task.enum': call<{ tasks: TaskRecord[] }>()({ ...rule, takes: () => z.unknown() }),
  'task.call': call<unknown>()({ ...rule, takes }),
  'task.stop': call<{ stopped: true }>()({ ...rule, takes }),
};

/** With the id of a task as its key. Begins with the event "snapshot" where the task has said how it stands. */
export const taskTopics = { 'task.event': topic<TaskEvent>()(rule) };
