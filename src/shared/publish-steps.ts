/** What is done on a provider's page for the user, one step after the other. */
import { z } from 'zod';

const text = z.string();
const limits = { timeoutMs: z.number().optional(), label: text.optional() };
/** Tried in this order. */
const selectors = z.array(text);

export const PublishCaptureAction = z.discriminatedUnion('kind', [
  z.object({ kind: z.literal('click'), selectors, ...limits }),
  /** May find nothing. */
  z.object({ kind: z.literal('click-optional'), selectors, ...limits }),
  z.object({ kind: z.literal('type'), selectors, value: text, ...limits }),
  z.object({ kind: z.literal('sleep'), ms: z.number() }),
  /** As if by the user's own mouse. */
  z.object({ kind: z.literal('native-click'), selector: text, ...limits }),
  /** `code` is the body of an async function. */
  z.object({ kind: z.literal('exec'), code: text, ...limits }),
]);
export type PublishCaptureAction = z.infer<typeof PublishCaptureAction>;
