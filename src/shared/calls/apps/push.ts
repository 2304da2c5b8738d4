/** Messages that reach a web app though none of its pages is open. */
import { z } from 'zod';
import type { PushAddress } from '../../push.ts';
import { call } from '../declared.ts';

/** Each account has its own push messages. Only pages can have permission for them, so only pages may call. */
const rule = { from: ['page'], accounts: 'every', grant: null } as const;
const nothing = () => z.unknown();

export type AppSubscription = { endpoint: string } & PushAddress['keys'];

export const push = {
  /** `onlyWhileRunning`: the browser need not keep running without a window for this. */
  'push.register': call<{ token: string }>()({
    ...rule,
    perMinute: 30,
    takes: () => z.object({ onlyWhileRunning: z.boolean().catch(false) }).catch({ onlyWhileRunning: false }),
  }),
  'push.subscribe': call<AppSubscription>()({
    ...rule,
    perMinute: 30,
    takes: () => z.object({ applicationServerKey: z.string().max(200).catch('') }),
  }),
  'push.getSubscription': call<AppSubscription | null>()({ ...rule, takes: nothing }),
  'push.unsubscribe': call<void>()({ ...rule, takes: nothing }),
};
