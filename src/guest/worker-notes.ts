/** The notifications of a site that its worker hears about, as its pages and the worker itself create and find them. */
import type { WorkerNote } from '../shared/site-worker.ts';

type Options = NotificationOptions & { actions?: { action: string; title: string }[] };

export function noteFrom(title: unknown, options?: Options): WorkerNote {
  const { body = '', tag = '', silent = false, requireInteraction = false, actions = [], data = null } = options ?? {};
  return {
    id: crypto.randomUUID(),
    title: String(title),
    body: String(body),
    tag: String(tag),
    silent: silent === true,
    requireInteraction: requireInteraction === true,
    actions: [...actions].map((one) => ({ action: String(one.action), title: String(one.title) })),
    data,
  };
}

/** An object of the engine's own type. The type's members can only be read on the engine's objects, so ours shadow them. */
export function noticeOf({ id: _, ...note }: WorkerNote, close: () => void): Notification {
  const notice = Object.create(Notification.prototype);
  for (const [name, value] of Object.entries({ ...note, close, onclick: null }))
    Object.defineProperty(notice, name, { value, enumerable: true });
  return notice;
}
