/** What publishing a project looks like to its client: the steps, what it waits for, and the recipes for providers' pages. */
import { z } from 'zod';
import { PublishCaptureAction } from '../../shared/publish-steps.ts';
import { bool, done, num, project, req, text, texts } from './define.ts';

export const CaptureProvider = z.enum([
  'neon',
  'cloudflare',
  'cloudflare-r2',
  'app-domain',
  'registrar',
  'godaddy-ns',
  'namecheap-ns',
]);

export const PublishDeployTarget = z.object({
  provider: z.literal('cloudflare-workers'),
  workerName: text,
  workerUrl: text,
  cloudflareSubdomain: text,
  neonProjectId: text,
  cloudflareAccountId: text,
  r2BucketName: text,
  appDomain: text.optional(),
  appDomainZoneId: text.optional(),
  customDomainUrl: text.optional(),
  /** Whence the app sends its mail. */
  sendingDomain: text,
  proxyTokenIds: z.object({ ai: text, email: text, push: text }),
  lastDeployedAt: text,
});

export const PublishStepNarration = z.object({
  id: z.enum([
    'capture-app-domain',
    'capture-registrar',
    'capture-neon',
    'capture-cloudflare',
    'capture-cloudflare-r2',
    'neon',
    'cloudflare',
    'cloudflare-zone-add',
    'registrar-ns-change',
    'cloudflare-zone-verify',
    'cloudflare-email-domain',
    'quib-proxy',
    'workers-paid-check',
    'workers-build',
    'workers-migrate',
    'workers-deploy',
    'cloudflare-worker-domain',
    'workers-init',
  ]),
  status: z.enum(['pending', 'running', 'done', 'failed', 'skipped']),
  title: text,
  detail: text.optional(),
  error: text.optional(),
});

/** The user signs in first, then presses a button. Not needed where the page's address or an element shows that this is done already. */
export const PublishHumanGate = z.object({
  prompt: text,
  buttonLabel: text.optional(),
  /** Loads the page again after the sign-in, so that the steps begin on a page that they know. */
  reloadAfter: bool.optional(),
  signedInUrlPattern: text.optional(),
  signedInSelector: text.optional(),
});

export const gateLabel = ({ buttonLabel }: z.infer<typeof PublishHumanGate>): string => buttonLabel ?? "I'm ready";

export const PublishCaptureRequest = z.object({
  provider: CaptureProvider,
  dashboardUrl: text,
  selectors: z.object({
    tokenField: texts,
    confirmButton: texts.optional(),
    /** What a token looks like. Keeps anything else that the page has left in the field from being taken for one. */
    tokenValuePattern: text.optional(),
  }),
  actions: z.array(PublishCaptureAction).default([]),
  /** False when no element holds the value: the user pastes it. */
  autoCapture: bool,
  label: text,
  humanGate: PublishHumanGate.optional(),
});

const { id: StepId } = PublishStepNarration.shape;

export const PublishState = z.object({
  step: z.enum([
    ...StepId.exclude(['capture-registrar', 'cloudflare-zone-add', 'registrar-ns-change']).options,
    'done',
  ]),
  progress: num,
  sidebarMessage: text,
  steps: z.array(PublishStepNarration),
  error: text.optional(),
  manualPasteRequired: z.object({ provider: CaptureProvider, label: text }).optional(),
  captureRequest: PublishCaptureRequest.optional(),
  running: bool,
  cancelled: bool.optional(),
  updatedAt: num,
});

export const publishRequests = {
  /** Null before the project is published for the first time. */
  publishGetDeployTarget: req({ input: project, output: { target: PublishDeployTarget.nullable() } }),
  /** Null when no publishing was begun. */
  publishGetStatus: req({ input: project, output: { state: PublishState.nullable() } }),
  /** What the client read from a provider's page, or the user pasted. */
  publishProvideManualPaste: req({ input: { ...project, provider: CaptureProvider, value: text }, output: done }),
};

const ForEach = z.object({
  kind: z.literal('for-each'),
  /** What its steps call the item. */
  as: text.default('item'),
  items: z.array(z.record(text, z.union([text, num, bool]))),
  get steps(): z.ZodArray<typeof RecipeStep> {
    return z.array(RecipeStep);
  },
  label: text.optional(),
});
export const RecipeStep = z.discriminatedUnion('kind', [PublishCaptureAction, ForEach]);
export type RecipeStep = z.infer<typeof RecipeStep>;

export const RecipeDoc = z.object({
  schemaVersion: z.literal(1),
  provider: CaptureProvider,
  /** A date, later with each change. */
  version: z.iso.date(),
  dashboardUrl: text,
  label: text,
  vars: z.record(text, text).optional(),
  tokenExtract: z.object({ selectors: texts, valuePattern: text.optional(), timeoutMs: num.optional() }),
  humanGate: PublishHumanGate.optional(),
  steps: z.array(RecipeStep),
});
export type RecipeDoc = z.infer<typeof RecipeDoc>;

type Names = ReadonlyMap<string, string>;

/**
 * A recipe's steps without its loops. In their texts "{item.name}" is a field of the loop's item, "{domain}" one of the recipe's
 * variables and "{ts}" the time in milliseconds. What has no such name stays, since code is full of braces.
 */
export function expandRecipe({ steps, vars = {} }: RecipeDoc, now: number): PublishCaptureAction[] {
  const time = new Map([['ts', String(now)]]);
  return unrolled(steps, new Map([...Object.entries(filled(vars, time)), ...time]));
}

const unrolled = (steps: RecipeStep[], names: Names): PublishCaptureAction[] =>
  steps.flatMap((step) =>
    step.kind === 'for-each'
      ? filled(step.items, names).flatMap((item) => {
          const fields = Object.entries(item).map(([name, value]) => [`${step.as}.${name}`, String(value)] as const);
          return unrolled(step.steps, new Map([...names, ...fields]));
        })
      : [filled(step, names)],
  );

/** The same value with the names in all its texts replaced. */
const filled = <Value>(value: Value, names: Names): Value =>
  JSON.parse(JSON.stringify(value), (_, part) =>
    typeof part === 'string' ? part.replace(/\{([^{}]+)\}/g, (whole, name) => names.get(name) ?? whole) : part,
  );
