/*
 * Compares the prices, recipes, settings and texts of the contract with results worked out by
 * hand. The rows of the table call their functions while the file loads, so an exception there
 * stops the whole file and not one row. The recipe and settings tests parse their input first,
 * because the functions they check expect defaults to be filled in.
 */
import { expect, test } from 'vitest';
import { sampleOf } from '../testing/samples.ts';
import {
  agenticCostTier,
  agenticPriceIndex,
  canonicalizeAnthropicModelId,
  estimateCost,
  isQuibnetModelId,
  STANDARD_MODEL_RATES,
  subscriptionOf,
  sweTier,
} from './prices.ts';
import { expandRecipe, gateLabel, PublishCaptureRequest, RecipeDoc } from './publish.ts';
import { patchSettings, renewSettings, UserSettings } from './settings.ts';
import { formatCurrency, loadStringTable } from './strings.ts';

/**
 * With a million tokens of each kind, each part of the cost equals its rate: 1 + 5 + 0.1 + 1.25 =
 * 7.35.
 */
const million = { inputTokens: 1e6, outputTokens: 1e6, cacheReadTokens: 1e6, cacheCreationTokens: 1e6 };
/**
 * One model with cache prices and one without, to take both paths through the price functions.
 */
const [cached, uncached] = ['claude_haiku_4_5', 'minimax_m2_7'].map((id) => STANDARD_MODEL_RATES.get(id)!);

// The index weighs cache reads by 0.8, cache writes and input by 0.05 each and output by 0.1,
// which gives 0.6925 for the first model. Without cache prices the input price stands in for them:
// 0.27 + 0.12 = 0.39. An unknown model gets the fallback passed in, here 9. A tier includes its
// lower edge, so 0.25 is already in the second one.
test.each<[string, unknown, unknown]>([
  ['index', agenticPriceIndex('claude_haiku_4_5', 9), 0.8 * 0.1 + 0.05 * 1.25 + 0.05 * 1 + 0.1 * 5],
  ['index without cache prices', agenticPriceIndex('minimax_m2_7', 9), 0.9 * 0.3 + 0.1 * 1.2],
  ['index of an unknown model', agenticPriceIndex('anthropic:own', 9), 9],
  ['rates', cached, { inputPerM: 1, outputPerM: 5, cacheReadPerM: 0.1, cacheWritePerM: 1.25 }],
  ['rates without cache prices', uncached, { inputPerM: 0.3, outputPerM: 1.2 }],
  ['cost', estimateCost('claude_haiku_4_5', million)?.total, 7.35],
  [
    'cost without cache prices',
    estimateCost('minimax_m2_7', million)?.parts,
    { input: 0.3, output: 1.2, cacheRead: 0.3, cacheWrite: 0.3 },
  ],
  ['cost of an unknown model', estimateCost('anthropic:own', million), null],
  ['price tiers', [0.249, 0.25, 0.99, 1, 3.99, 4].map((i) => agenticCostTier(i).label.length), [1, 2, 2, 3, 3, 4]],
  [
    'score tiers',
    [82, 81.9, 75, 65, 50, 49.9].map((score) => sweTier(score).label),
    ['top tier', 'strong', 'strong', 'capable', 'mid', 'weak'],
  ],
  [
    'who bills',
    [
      { id: 'anthropic:own', provider: 'claude-cli' },
      { id: 'anthropic:own', provider: 'own' },
      { id: 'glm_5_1', provider: 'own' },
    ].map(subscriptionOf),
    ['claude-cli', 'anthropic', 'quibnet'],
  ],
  [
    'who bills, by id',
    ['anthropic:own', 'claude-code', 'claude-code:opus', 'claude-codex'].map(isQuibnetModelId),
    [false, false, false, true],
  ],
  [
    'outside ids',
    ['claude-opus-4-7-20260401', 'claude-opus-4', 'deepseek-v4-pro'].map(canonicalizeAnthropicModelId),
    ['claude_opus_4_7', null, null],
  ],
  [
    'money',
    [formatCurrency(3), formatCurrency(3, 'EUR'), formatCurrency(Number.NaN), formatCurrency(-1.005)],
    ['$3.00', 'EUR 3.00', '$0.00', '$-1.00'],
  ],
  [
    'texts',
    ['ja', 'es', 'de'].map((language) => loadStringTable(language).cancel),
    ['キャンセル', 'Cancelar', 'Cancel'],
  ],
  ['button', [gateLabel({ prompt: '' }), gateLabel({ prompt: '', buttonLabel: 'Go' })], ["I'm ready", 'Go']],
  ['capture without actions', PublishCaptureRequest.parse(sampleOf(PublishCaptureRequest, false)).actions, []],
])('%s', (_, is, expected) => {
  // Sums of decimal fractions are rarely exact, so a plain number may differ slightly. Numbers
  // inside arrays and objects must match exactly.
  if (typeof is === 'number') expect(is).toBeCloseTo(expected as number, 10);
  else expect(is).toEqual(expected);
});

/**
 * Parsing fills in the loop name "item" where a step has none. `more` comes last so that it can
 * override a field, such as `schemaVersion`.
 */
const recipe = (steps: unknown[], more = {}) =>
  RecipeDoc.parse({
    schemaVersion: 1,
    provider: 'neon',
    version: '2026-05-01',
    dashboardUrl: 'https://provider.test/keys',
    label: 'Key',
    tokenExtract: { selectors: ['code'] },
    steps,
    ...more,
  });

test('a recipe becomes a flat list of steps', () => {
  const click = (selector: string) => ({ kind: 'click', selectors: [selector] });
  const loop = (items: object[], steps: object[], as?: string) => ({
    kind: 'for-each',
    items,
    steps,
    ...(as && { as }),
  });
  // The outer loop runs twice. An inner item's own texts are filled in first, so "{item.id}a"
  // becomes "1a" and then hides the outer `id`, while `item.on` stays visible. Naming the inner
  // loop "row" keeps both ids, and an empty loop adds no steps.
  const steps = [
    loop(
      [
        { id: 1, on: true },
        { id: 2, on: false },
      ],
      [
        click('#{item.id} {item.on}'),
        loop([{ id: '{item.id}a' }], [click('{item.id} {item.on}')]),
        loop([{ id: 'b' }], [click('{item.id}{row.id}')], 'row'),
        loop([], [click('never')]),
      ],
    ),
    { kind: 'exec', code: 'const {a} = {ts}; return "{name}"' },
  ];
  // The variable gets its time first and is then put into the code. "$&" must come out unchanged,
  // although it is special in a replacement string, and `{a}` stays because no such name exists.
  expect(expandRecipe(recipe(steps, { vars: { name: 'app-{ts} $&' } }), 5)).toEqual([
    ...['#1 true', '1a true', '1b', '#2 false', '2a false', '2b'].map(click),
    { kind: 'exec', code: 'const {a} = 5; return "app-5 $&"' },
  ]);
  expect(() => recipe([], { schemaVersion: 2 })).toThrow('schemaVersion');
});

test('a patch changes only the fields it names', () => {
  const settings = UserSettings.parse(sampleOf(UserSettings, true));
  // Null removes `judgeModel`, whereas `phaseTimeoutMs` below keeps null as its value.
  const { judgeModel: _, ...rest } = settings.codingAgent;
  const patch = { memory: { write: false }, auxModel: 'same-as-coding', phaseTimeoutMs: null };
  expect(patchSettings(settings, {})).toEqual(settings);
  // Nested objects are merged: `memory.read` survives a patch that names only `write`.
  expect(patchSettings(settings, { codingAgent: { ...patch, judgeModel: null } })).toEqual({
    ...settings,
    codingAgent: { ...rest, ...patch, memory: { read: true, write: false } },
  });

  const older = patchSettings(settings, { codingAgent: { pollinator: 'none' } });
  // The older choice "none" turns into a switch that is off, and the old field disappears.
  const { pollinator, pollinatorEnabled } = renewSettings(older).codingAgent;
  expect([pollinator, pollinatorEnabled]).toEqual([undefined, false]);
});
