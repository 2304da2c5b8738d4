/** What a site's service worker is woken for, and what it asks for in the meantime. None of what it says can be trusted. */
import type { PushAddress } from './push.ts';

export type WorkerNote = {
  id: string;
  title: string;
  body: string;
  tag: string;
  silent: boolean;
  requireInteraction: boolean;
  actions: { action: string; title: string }[];
  data: unknown;
};
export type WorkerEvent =
  /** The site's original message in Base64; null if it is empty. */
  | { push: string | null }
  /** The user clicked a notification, or one of its buttons. */
  | { click: WorkerNote; action: string };
export type WorkerSubscription = PushAddress & { applicationServerKey: string };

export type WorkerOrder = {
  /** The name under which the worker finds the function to reply with, the same for all events while the worker is connected. */
  way: string;
  /** Null only prepares the worker for what it does on its own. */
  event: WorkerEvent | null;
  /** Notifications of the site that are still visible. */
  notes: WorkerNote[];
  subscription: WorkerSubscription | null;
};
/** "focus" contains the address of one of its pages. */
export type WorkerWish =
  { show: WorkerNote } | { hide: string } | { open: string } | { focus: string } | { unsubscribe: true };
