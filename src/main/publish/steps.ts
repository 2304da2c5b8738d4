/**
 * Carries out the steps that an app names on a provider's page, and reads what the page shows in the end. What is typed and read never
 * appears in a log.
 */
import { setTimeout as delay } from 'node:timers/promises';
import { type Contents, isPageGone, OWN_WORLD, PAGE_WORLD } from '../../platform/index.ts';
import type {
  ClickDiagnostic,
  FoundPlace,
  ProviderOrder,
  PublishCaptureAction,
  PublishStepResult,
} from '../../shared/publish-steps.ts';

type Page = Pick<Contents, 'id' | 'url' | 'destroyed' | 'run' | 'call' | 'click'>;
type Tools = {
  log(line: string): void;
  /** Treats the page's next action as a user gesture, since the user told the app to go ahead. */
  allow(): void;
};
type Kind<Name extends PublishCaptureAction['kind']> = Extract<PublishCaptureAction, { kind: Name }>;
type Outcome = Pick<PublishStepResult, 'outcome'> & Partial<PublishStepResult>;

const CLICK_POLL_MS = 300;
const POLL_MS = 200;
const READ_MS = 250;
const SNAPSHOT_MS = 5000;
const TOO_LONG = 'exec timeout';
const LONGEST_SLEEP_MS = 2 ** 31 - 1;

export async function runSteps(page: Page, steps: unknown[], tools: Tools): Promise<PublishStepResult[]> {
  const { log } = tools;
  log(`[publish-recipe] start webview=${page.id} url=${page.url} steps=${steps.length}`);
  const results: PublishStepResult[] = [];
  for (const [index, given] of steps.entries()) {
    const step = Object(given) as PublishCaptureAction;
    const begun = Date.now();
    const run = Object.hasOwn(STEPS, step.kind) ? STEPS[step.kind] : STEPS.click;
    const kind = run === STEPS.click && step.kind !== 'click-optional' ? 'click' : step.kind;
    const since = () => `(${Date.now() - begun}ms)`;
    const outcome = await (run as Run)(page, step, { ...tools, index, since });
    results.push({ index, kind, durationMs: Date.now() - begun, ...outcome });
  }
  log(`[publish-recipe] done — ${steps.length} step(s) processed`);
  return results;
}

type Step = Tools & { index: number; since(): string };
type Run = (page: Page, step: PublishCaptureAction, tools: Step) => Promise<Outcome>;

const STEPS: {
  [Name in PublishCaptureAction['kind']]: (page: Page, step: Kind<Name>, tools: Step) => Promise<Outcome>;
} = {
  click: clickStep,
  'click-optional': clickStep,
  type: typeStep,
  'native-click': nativeClickStep,
  exec: execStep,
  async sleep(_page, { ms }) {
    await delay(Math.min(LONGEST_SLEEP_MS, Math.max(0, Number(ms) || 0)), null, { ref: false });
    return { outcome: 'ok' };
  },
};

async function clickStep(
  page: Page,
  step: Kind<'click'> | Kind<'click-optional'>,
  { log, allow, index, since }: Step,
): Promise<Outcome> {
  const isOptional = step.kind === 'click-optional';
  const timeout = within(step.timeoutMs, isOptional ? 2000 : 30_000, 500, 600_000);
  const selectors = texts(step.selectors);
  const title = `[publish-recipe] step "${step.label ?? `#${index + 1}`}"`;
  const label = step.label === undefined ? {} : { label: step.label };
  const found = await poll(page, timeout, CLICK_POLL_MS, () => {
    allow();
    return ask<string>(page, { do: 'click', selectors });
  });
  if (found.value) {
    log(`${title} ${isOptional ? '(click-optional) ' : ''}ok matched=${found.value} ${since()}`);
    return { outcome: 'ok', ...label, matchedSelector: found.value };
  }
  if (found.error !== undefined) {
    log(`${title} ERROR ${found.error || 'unknown'}`);
    return { outcome: 'error', ...label, error: found.error };
  }
  if (isOptional) {
    log(`${title} (click-optional) skipped (no visible match within ${timeout}ms — expected for delete-if-exists)`);
    return { outcome: 'skipped', ...label };
  }
  log(`${title} TIMEOUT after ${timeout}ms — DOM snapshot follows`);
  const diagnostic = await ask<ClickDiagnostic>(page, { do: 'describe', selectors }).catch(() => null);
  if (diagnostic) log(`[publish-recipe] dom-snapshot ${JSON.stringify(withoutTexts(diagnostic))}`);
  return { outcome: 'timeout', ...label, ...(diagnostic && { diagnostic }) };
}

async function typeStep(page: Page, step: Kind<'type'>, { log, allow, index, since }: Step): Promise<Outcome> {
  const title = `[publish-recipe] step "${step.label ?? `#${index + 1}`}" (type)`;
  const label = step.label === undefined ? {} : { label: step.label };
  const value = String(step.value ?? '');
  const timeout = within(step.timeoutMs, 5000, 500, 60_000);
  const found = await poll(page, timeout, POLL_MS, () => {
    allow();
    return ask<string>(page, { do: 'type', selectors: texts(step.selectors), value });
  });
  if (found.value) {
    log(`${title} ok matched=${found.value} length=${value.length} ${since()}`);
    return { outcome: 'ok', ...label, matchedSelector: found.value };
  }
  const { error } = found;
  log(`${title} ${error === undefined ? `TIMEOUT after ${timeout}ms` : `ERROR ${error}`}`);
  return error === undefined ? { outcome: 'timeout', ...label } : { outcome: 'error', ...label, error };
}

async function nativeClickStep(page: Page, step: Kind<'native-click'>, { log, index, since }: Step): Promise<Outcome> {
  const title = `[publish-recipe] step "${step.label ?? `step ${index}`}" (native-click)`;
  const timeout = within(step.timeoutMs, 5000, 500, 30_000);
  let last: FoundPlace | null = null;
  const found = await poll(page, timeout, POLL_MS, async () => {
    last = (await ask<FoundPlace | null>(page, { do: 'find', selector: String(step.selector) })) ?? last;
    return last && last.width > 0 && last.height > 0 ? last : null;
  });
  const place = found.value ?? (last as FoundPlace | null);
  if (found.error === undefined && !place) {
    log(`${title} TIMEOUT after ${timeout}ms — selector did not match`);
    return { outcome: 'timeout' };
  }
  const error = found.error ?? (await page.click(place!).then(() => undefined, messageOf));
  if (error !== undefined) {
    log(`${title} error: ${error}`);
    return { outcome: 'error', error };
  }
  log(`${title} ok @ (${place!.x},${place!.y}) ${since()}`);
  return { outcome: 'ok' };
}

async function execStep(page: Page, step: Kind<'exec'>, { log, allow, index, since }: Step): Promise<Outcome> {
  const title = `[publish-recipe] step "${step.label ?? `step ${index}`}" (exec)`;
  const timeout = within(step.timeoutMs, 30_000, 1000, 120_000);
  const ended = new AbortController();
  const tooLong = delay(timeout, null, { signal: ended.signal, ref: false }).then(() => {
    throw new Error(TOO_LONG);
  });
  tooLong.catch(() => {});
  allow();
  try {
    const work = page.run(`(async () => {\n${String(step.code)}\n})()`, { world: PAGE_WORLD, gesture: true });
    const value = await Promise.race([work, tooLong]);
    log(`${title} ok result=${sizeOf(value)} ${since()}`);
    return { outcome: 'ok' };
  } catch (error) {
    const message = messageOf(error);
    log(`${title} error: ${message === TOO_LONG ? message : sizeOf(message)} ${since()}`); // the message may contain data from the page
    return { outcome: 'error', error: messageOf(error) };
  } finally {
    ended.abort();
  }
}

/** The text of the first field that matches the pattern. */
export async function waitForValue(
  page: Page,
  given: { selectors: unknown; timeoutMs: number; valuePattern: unknown },
  log: Tools['log'],
): Promise<string> {
  const selectors = texts(given.selectors);
  const { timeoutMs } = given;
  const pattern = typeof given.valuePattern === 'string' && given.valuePattern ? given.valuePattern : null;
  const fits = pattern === null ? null : regExp(pattern);
  const begun = Date.now();
  const snapshot = async (tag: string) => {
    const fields = await ask<object>(page, { do: 'fields', selectors }).catch(() => null);
    if (fields) log(`[publish-recipe] token-field-snapshot ${tag} ${JSON.stringify(fields)}`);
  };
  log(
    `[publish-recipe] wait-for-selector start url=${page.url} timeoutMs=${timeoutMs}${pattern === null ? '' : ` valuePattern=${pattern}`}`,
  );
  await snapshot('initial');
  const refused = new Set<string>();
  let nextSnapshot = SNAPSHOT_MS;
  for (const end = begun + within(timeoutMs, 1000, 1000, 60_000); Date.now() < end && !page.destroyed; ) {
    const value = await ask<string>(page, { do: 'read', selectors }).catch(() => '');
    if (value && (!fits || fits.test(value))) {
      log(
        `[publish-recipe] wait-for-selector ok url=${page.url} valueLength=${value.length} (${Date.now() - begun}ms)`,
      );
      return value;
    }
    if (value && !refused.has(value)) {
      refused.add(value);
      log(`[publish-recipe] wait-for-selector valueLength=${value.length} (does not match valuePattern)`);
    }
    if (Date.now() - begun >= nextSnapshot) {
      nextSnapshot += SNAPSHOT_MS;
      await snapshot(`tick+${Math.floor((Date.now() - begun) / 1000)}s`);
    }
    await delay(READ_MS);
  }
  log(`[publish-recipe] wait-for-selector TIMEOUT after ${timeoutMs}ms — final DOM snapshot follows`);
  await snapshot('final');
  throw new Error(`publish:wait-for-selector: no selector matched in ${timeoutMs}ms`);
}

/** Polls until there is an answer. If the page navigates meanwhile, that is not an error: polling continues on the next page. */
async function poll<Value>(
  page: Page,
  timeout: number,
  pause: number,
  look: () => Promise<Value | null>,
): Promise<{ value?: Value; error?: string }> {
  for (const end = Date.now() + timeout; Date.now() < end; await delay(pause)) {
    try {
      const value = await look();
      if (value) return { value };
    } catch (error) {
      if (page.destroyed || !isPageGone(error)) return { error: messageOf(error) };
    }
  }
  return {};
}

const ask = <Answer>(page: Page, order: ProviderOrder): Promise<Answer> =>
  page.call('provider-page', [order], { world: OWN_WORLD, gesture: true }) as Promise<Answer>;

const within = (wanted: unknown, usual: number, least: number, most: number): number =>
  Math.min(most, Math.max(least, typeof wanted === 'number' && !Number.isNaN(wanted) ? wanted : usual));
const texts = (given: unknown): string[] =>
  Array.isArray(given) ? given.filter((one) => typeof one === 'string') : [];
/** Strips the error type and stack that the engine adds to errors thrown in a page. */
export const messageOf = (error: unknown): string =>
  error instanceof Error ? error.message.replace(/^\w*Error: |\n {4}at .*/gs, '') : String(error);
const sizeOf = (value: unknown): string =>
  value === null || value === undefined ? 'null' : `${typeof value}(${(JSON.stringify(value) ?? '').length})`;

function regExp(pattern: string): RegExp | null {
  try {
    return new RegExp(pattern);
  } catch {
    return null;
  }
}

/** The diagnostic without the fields' text, which the user may have typed. */
const withoutTexts = ({ inputs, ...rest }: ClickDiagnostic) => ({
  ...rest,
  inputs: inputs.map(({ text, ...input }) => ({ ...input, ...(text && { text: text.length }) })),
});
