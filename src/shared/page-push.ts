/** What the pages of ordinary sites ask about their pushes. `scope` is the address of the worker that hears them. */
import type { WorkerNote, WorkerSubscription } from './site-worker.ts';

/** Set in the pages of the user's own apps, which receive push messages through their own calls. */
export const APP_PUSH = '__quibPushShim';
export const PAGE_PUSH = 'quib:webpush';

export type PagePushWish = { scope: string } & (
  | { op: 'subscribe'; key: string }
  | { op: 'getSubscription' | 'unsubscribe' }
  /** A notification whose clicks go to the worker, since the page may be gone by then. */
  | { op: 'show'; note: WorkerNote }
  | { op: 'hide'; id: string }
  /** The worker receives a message, and may show a notification for it. */
  | { op: 'prepare' }
  | { op: 'shown' }
);
/** `name` is that of the exception that the page gets. */
export type PagePushAnswer =
  { subscription: WorkerSubscription | null } | { notes: WorkerNote[] } | { name: string; message: string };
