/** Folders that web apps serve on this machine, and their sockets. Both belong to the site and end with its last page. */
import { z } from 'zod';
import { call, everyKind, topic } from '../declared.ts';

const rule = { from: everyKind, accounts: 'first' } as const;
const own = { ...rule, grant: null } as const;
const named = () => z.object({ id: z.string() });

export const serveCalls = {
  /** Defaults to the app's own folder. */
  'serve.start': call<{ port: number; url: string }>()({
    ...rule,
    grant: 'serve',
    takes: () => z.object({ dir: z.string().optional() }),
  }),
  'serve.stop': call<void>()({ ...own, takes: () => z.object({ port: z.number() }) }),
};

/** Bytes are sent as strings with one character per byte. */
export const netCalls = {
  'net.connect': call<{ id: string }>()({
    ...rule,
    grant: 'net',
    takes: () => z.object({ host: z.string(), port: z.number() }),
  }),
  'net.listen': call<{ id: string; port: number }>()({
    ...rule,
    grant: 'net',
    takes: () => z.object({ port: z.number().optional() }),
  }),
  /** Answers when the next bytes may be sent, so callers that wait for it never send more than the other side accepts. */
  'net.write': call<void>()({ ...own, takes: () => z.object({ id: z.string(), data: z.string() }) }),
  'net.end': call<void>()({ ...own, takes: named }),
  'net.close': call<void>()({ ...own, takes: named }),
};

/** The key of each is a socket's id; for "net.connection", a listener's. The end event follows all bytes. */
export const netTopics = {
  'net.connect': topic<Record<string, never>>()(own),
  'net.data': topic<{ data: string }>()(own),
  'net.error': topic<{ err: string }>()(own),
  'net.close': topic<Record<string, never>>()(own),
  'net.connection': topic<{ socketId: string }>()(own),
};
