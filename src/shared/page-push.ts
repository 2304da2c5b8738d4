/** What the pages of ordinary sites ask about their pushes. `scope` is the address of the worker that hears them. */
import type { WorkerNote, WorkerSubscription } from './site-worker.ts';

/** Set in the pages of the user's own apps, which get their pushes by calls of their own. */
export const APP_PUSH = '__quibPushShim';
export const PAGE_PUSH = 'quib:webpush';

export type PagePushWish = { scope: string } & (
  | { op: 'subscribe'; key: string }
  | { op: 'getSubscription' | 'unsubscribe' }
  /** A notice that the worker hears a click on, though the page may be gone by then. */
  | { op: 'show'; note: WorkerNote }
  | { op: 'hide'; id: string }
  /** The worker gets a message, and may show a notice because of it. */
  | { op: 'prepare' }
  | { op: 'shown' }
);
/** `name` is that of the exception that pages get for it. */
export type PagePushAnswer =
  { subscription: WorkerSubscription | null } | { notes: WorkerNote[] } | { name: string; message: string };
