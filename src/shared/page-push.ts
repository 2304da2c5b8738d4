/** What the pages of ordinary sites ask about their pushes. `scope` is the address of the worker that hears them. */
import type { WorkerSubscription } from './site-worker.ts';

/** Set in the pages of the user's own apps, which have another way. */
export const APP_PUSH = '__quibPushShim';
export const PAGE_PUSH = 'quib:webpush';

export type PagePushWish = { op: 'subscribe' | 'getSubscription' | 'unsubscribe'; scope: string; key?: string };
/** `name` is that of the exception that pages get for it. */
export type PagePushAnswer = { subscription: WorkerSubscription | null } | { name: string; message: string };
