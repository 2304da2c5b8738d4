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
  /** Clicks as if with the user's own mouse. */
  z.object({ kind: z.literal('native-click'), selector: text, ...limits }),
  /** `code` is the body of an async function. */
  z.object({ kind: z.literal('exec'), code: text, ...limits }),
]);
export type PublishCaptureAction = z.infer<typeof PublishCaptureAction>;

/** Describes an element so that it can be found again. Empty fields are left out. */
export type ElementSummary = {
  tag: string;
  text?: string;
  testid?: string;
  id?: string;
  name?: string;
  ariaLabel?: string;
  role?: string;
  type?: string;
  placeholder?: string;
  href?: string;
  cls?: string;
};
/** Elements that may have been meant if nothing was found. */
export type ClickDiagnostic = {
  url: string;
  title: string;
  triedSelectors: string[];
  clickable: ElementSummary[];
  inputs: ElementSummary[];
};

export type PublishStepResult = {
  index: number;
  kind: PublishCaptureAction['kind'];
  outcome: 'ok' | 'error' | 'timeout' | 'skipped';
  durationMs: number;
  label?: string;
  matchedSelector?: string;
  error?: string;
  diagnostic?: ClickDiagnostic;
};

/** An order for a provider's page. "click" and "type" return the selector that matched, "read" returns a text; "" means none. */
export type ProviderOrder =
  | { do: 'click' | 'read' | 'describe' | 'fields'; selectors: string[] }
  | { do: 'type'; selectors: string[]; value: string }
  /** Scrolls to the element and returns its position. */
  | { do: 'find'; selector: string };
export type FoundPlace = { x: number; y: number; width: number; height: number };
