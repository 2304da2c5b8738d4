/** For apps that put a project online: pages of providers, which the user signs in to and the app then leads through. */
import { z } from 'zod';
import type { PublishStepResult } from '../../publish-steps.ts';
import { call } from '../declared.ts';

const rule = { from: ['page'], accounts: 'first', grant: null } as const;
/** Accepts anything: the calls themselves explain clearly what is missing or wrong. */
const any = () => z.unknown().optional();
const target = () => ({ guestId: any() });
/** In fractions of the page's width and height. Something in the app's own page, such as its menu, is in front of the covered part. */
const place = z.object({
  x: z.number(),
  y: z.number(),
  width: z.number().min(0),
  height: z.number().min(0),
  covered: z.boolean().default(false),
});
export type ViewPlace = z.output<typeof place>;

export const publishCalls = {
  /** Returns the number that identifies the page in the other calls. "publish:view" reports its changes. */
  'publish:view-open': call<{ id: number }>()({
    ...rule,
    pageItself: true,
    perMinute: 60,
    takes: () => z.object({ url: z.string(), place }),
  }),
  'publish:view-change': call<void>()({
    ...rule,
    pageItself: true,
    takes: () => z.object({ id: z.number(), url: z.string().optional(), place: place.optional() }),
  }),
  'publish:view-close': call<void>()({ ...rule, pageItself: true, takes: () => z.object({ id: z.number() }) }),

  'publish:execute-js': call<unknown>()({ ...rule, takes: () => z.object({ ...target(), code: any() }) }),
  'publish:run-click-sequence': call<PublishStepResult[]>()({
    ...rule,
    takes: () => z.object({ ...target(), actions: any() }),
  }),
  'publish:wait-for-selector': call<string>()({
    ...rule,
    takes: () =>
      z.object({
        ...target(),
        selectors: any(),
        timeoutMs: z.number().catch(0),
        valuePattern: any(),
      }),
  }),
  'publish:read-cookie': call<string>()({ ...rule, takes: () => z.object({ name: any() }) }),
  'publish:clear-session': call<void>()({ ...rule, takes: () => z.unknown() }),
  /** Resolves when the sign-in page has loaded. */
  'github:open-login-window': call<void>()({
    ...rule,
    perMinute: 10,
    takes: () => z.object({ authorizeUrl: any() }),
  }),
};
