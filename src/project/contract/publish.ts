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
  /** The domain that the app sends email from. */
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

/** The user signs in first, then clicks a button. Skipped if the page's address or an element shows that they are already signed in. */
export const PublishHumanGate = z.object({
  prompt: text,
  buttonLabel: text.optional(),
  /** Reloads the page after the sign-in, so that the steps start on a page they know. */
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
    /** The format of a token. Prevents anything else in the field from being mistaken for one. */
    tokenValuePattern: text.optional(),
  }),
  actions: z.array(PublishCaptureAction).default([]),
  /** False if no element contains the value, so the user has to paste it. */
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
  /** Null if the project has never been published. */
  publishGetDeployTarget: req({ input: project, output: { target: PublishDeployTarget.nullable() } }),
  /** Null if publishing has not been started. */
  publishGetStatus: req({ input: project, output: { state: PublishState.nullable() } }),
  /** A value that the client read from a provider's page, or that the user pasted. */
  publishProvideManualPaste: req({ input: { ...project, provider: CaptureProvider, value: text }, output: done }),
};

const ForEach = z.object({
  kind: z.literal('for-each'),
  /** The item's name in the loop's steps. */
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
  /** A date that increases with each change. */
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
 * Unrolls a recipe's loops. In its texts, "{item.name}" is a field of the loop's item, "{domain}" one of the recipe's variables, and "{ts}"
 * the time in milliseconds. Unknown names are left alone, since code is full of braces.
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

/** The same value, with the placeholders in all its strings filled in. */
const filled = <Value>(value: Value, names: Names): Value =>
  JSON.parse(JSON.stringify(value), (_, part) =>
    typeof part === 'string' ? part.replace(/\{([^{}]+)\}/g, (whole, name) => names.get(name) ?? whole) : part,
  );
