/** The window around the project apps: they find these calls as `electronAPI`. */
import { z } from 'zod';
import { call } from '../declared.ts';

const rule = { from: ['page'], accounts: 'first', grant: null } as const;
const nothing = () => z.unknown();

export const windowCalls = {
  /** The frame without the content of visited pages, as a PNG in Base64. */
  'capture-screenshot': call<string | null>()({ ...rule, pressed: true, perMinute: 60, takes: nothing }),
  'open-external': call<void>()({
    ...rule,
    pressed: true,
    perMinute: 30,
    takes: () => z.object({ url: z.string().catch('') }),
  }),
  'test:flags': call<{ autoPublish: boolean }>()({ ...rule, takes: nothing }),
  'get-platform': call<string>()({ ...rule, takes: nothing }),
  'spa-ready': call<void>()({ ...rule, takes: nothing }),
  'menu-action-invoke': call<void>()({ ...rule, pressed: true, takes: () => z.object({ id: z.string() }) }),
  'log-renderer': call<void>()({
    ...rule,
    perMinute: 600,
    takes: () => z.object({ tag: z.string().max(100).catch(''), payload: z.unknown().optional() }),
  }),
};
