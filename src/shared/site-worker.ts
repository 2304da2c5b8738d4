/** What a site's service worker is woken for, and what it asks for in the meantime. None of what it says can be trusted. */
import type { PushAddress } from './push.ts';

export type WorkerNote = {
  id: string;
  title: string;
  body: string;
  tag: string;
  silent: boolean;
  actions: { action: string; title: string }[];
  data: unknown;
};
export type WorkerEvent =
  /** A message as the site wrote it, in base64; null for one without words. */
  | { push: string | null }
  /** A notice was clicked, or one of its buttons. */
  | { click: WorkerNote; action: string };
export type WorkerSubscription = PushAddress & { applicationServerKey: string };

export type WorkerOrder = {
  /** The name under which the worker finds the way back, the same for all events as long as it is talked to. */
  way: string;
  /** Null only prepares the worker for what it does by itself. */
  event: WorkerEvent | null;
  /** Notices of the site that are still to be seen. */
  notes: WorkerNote[];
  subscription: WorkerSubscription | null;
};
/** "focus" names the address of one of its pages. */
export type WorkerWish =
  { show: WorkerNote } | { hide: string } | { open: string } | { focus: string } | { unsubscribe: true };
