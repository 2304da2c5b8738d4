/** Who bills a model, how dear and how good it is, and what a session cost so far. */

/** In billionths of a dollar per token. */
type Price = {
  inputTokenNanoDollar: number;
  outputTokenNanoDollar: number;
  cacheReadTokenNanoDollar?: number;
  cacheWriteTokenNanoDollar?: number;
};

const price = (input: number, output: number, cacheRead?: number, cacheWrite?: number): Price => ({
  inputTokenNanoDollar: input,
  outputTokenNanoDollar: output,
  ...(cacheRead !== undefined && { cacheReadTokenNanoDollar: cacheRead }),
  ...(cacheWrite !== undefined && { cacheWriteTokenNanoDollar: cacheWrite }),
});

/** For estimates only. The service determines what is actually billed. */
export const textGenModelData = {
  deepseek_v4_pro: price(600, 1800, 60),
  deepseek_v4_flash: price(150, 450, 15),
  minimax_m2_7: price(300, 1200),
  kimi_k2_6: price(600, 2500, 150),
  glm_5_1: price(600, 2200, 110),
  claude_opus_4_7: price(5000, 25_000, 500, 6250),
  claude_sonnet_4_6: price(3000, 15_000, 300, 3750),
  claude_haiku_4_5: price(1000, 5000, 100, 1250),
} satisfies Record<string, Price>;
export type TextGenModel = keyof typeof textGenModelData;

export const DEFAULT_POOL_PINNED_IDS = [
  'deepseek_v4_pro',
  'deepseek_v4_flash',
  'minimax_m2_7',
  'kimi_k2_6',
  'glm_5_1',
] as const satisfies TextGenModel[];

const SUBSCRIPTIONS = { quibnet: 'quibnet', 'claude-cli': 'Claude CLI', anthropic: 'Anthropic' };
export type SubscriptionKey = keyof typeof SUBSCRIPTIONS;
export const SUBSCRIPTION_ORDER = Object.keys(SUBSCRIPTIONS) as SubscriptionKey[];
export const subscriptionLabel = (key: SubscriptionKey): string => SUBSCRIPTIONS[key];

type Billed = { id: string; provider: string };

/** Models of an endpoint set up by the user. Their cost is only a hint. */
export const isSubscriptionProvider = (id: string): boolean => id.startsWith('anthropic:');

export function subscriptionOf({ id, provider }: Billed): SubscriptionKey {
  if (provider === 'claude-cli') return 'claude-cli';
  return isSubscriptionProvider(id) ? 'anthropic' : 'quibnet';
}

export const isQuibnetModel = (model: Billed): boolean => subscriptionOf(model) === 'quibnet';

/** The same check if only the model's id is known. */
export const isQuibnetModelId = (id: string): boolean =>
  !isSubscriptionProvider(id) && id !== 'claude-code' && !id.startsWith('claude-code:');

/** In dollars per million tokens. Without its own price, the cache costs the same as other input. */
export type ModelRates = { inputPerM: number; outputPerM: number; cacheReadPerM?: number; cacheWritePerM?: number };

export const STANDARD_MODEL_RATES: ReadonlyMap<string, ModelRates> = new Map(
  Object.entries<Price>(textGenModelData).map(([id, data]) => [
    id,
    {
      inputPerM: data.inputTokenNanoDollar / 1000,
      outputPerM: data.outputTokenNanoDollar / 1000,
      ...(data.cacheReadTokenNanoDollar !== undefined && { cacheReadPerM: data.cacheReadTokenNanoDollar / 1000 }),
      ...(data.cacheWriteTokenNanoDollar !== undefined && { cacheWritePerM: data.cacheWriteTokenNanoDollar / 1000 }),
    },
  ]),
);

/** What a million tokens cost when used by an agent, which reads most of them from the cache. */
export function agenticPriceIndex(id: string, fallbackInputRate: number): number {
  const rates = STANDARD_MODEL_RATES.get(id);
  if (!rates) return fallbackInputRate;
  const { inputPerM, outputPerM, cacheReadPerM = inputPerM, cacheWritePerM = inputPerM } = rates;
  return 0.8 * cacheReadPerM + 0.05 * cacheWritePerM + 0.05 * inputPerM + 0.1 * outputPerM;
}

export type CostTier = { label: '$' | '$$' | '$$$' | '$$$$'; color: string };

export function agenticCostTier(index: number): CostTier {
  if (index < 0.25) return { label: '$', color: '#22c55e' };
  if (index < 1) return { label: '$$', color: '#84cc16' };
  if (index < 4) return { label: '$$$', color: '#f59e0b' };
  return { label: '$$$$', color: '#ef4444' };
}

export type SweTier = { label: string; color: string };

/** `score`: percentage of programming tasks solved. */
export function sweTier(score: number): SweTier {
  if (score >= 82) return { label: 'top tier', color: '#22c55e' };
  if (score >= 75) return { label: 'strong', color: '#84cc16' };
  if (score >= 65) return { label: 'capable', color: '#facc15' };
  if (score >= 50) return { label: 'mid', color: '#f59e0b' };
  return { label: 'weak', color: '#ef4444' };
}

/** Our name for a model, given the provider's id, which may end with a date. */
export function canonicalizeAnthropicModelId(outsideId: string): TextGenModel | null {
  const known = Object.keys(textGenModelData).find(
    (id) => id.startsWith('claude_') && outsideId.startsWith(id.replaceAll('_', '-')),
  );
  return (known as TextGenModel | undefined) ?? null;
}

export type UsageBreakdown = {
  inputTokens: number;
  outputTokens: number;
  cacheReadTokens: number;
  cacheCreationTokens: number;
};
/** A session's cost in dollars. */
export type CostEstimate = {
  total: number;
  parts: { input: number; output: number; cacheRead: number; cacheWrite: number };
};

export function estimateCost(id: string, usage: UsageBreakdown): CostEstimate | null {
  const rates = STANDARD_MODEL_RATES.get(id);
  if (!rates) return null;
  const { inputPerM, outputPerM, cacheReadPerM = inputPerM, cacheWritePerM = inputPerM } = rates;
  const input = (usage.inputTokens * inputPerM) / 1e6;
  const output = (usage.outputTokens * outputPerM) / 1e6;
  const cacheRead = (usage.cacheReadTokens * cacheReadPerM) / 1e6;
  const cacheWrite = (usage.cacheCreationTokens * cacheWritePerM) / 1e6;
  return { total: input + output + cacheRead + cacheWrite, parts: { input, output, cacheRead, cacheWrite } };
}
