/** Which pages are translated without being asked for. Read from files and from the chrome page, so everything is checked. */
import type { TranslationRules } from './records.ts';

export const PAGE_TRANSLATION_TARGETS = [
  { code: 'en', label: 'English' },
  { code: 'es', label: 'Spanish' },
  { code: 'fr', label: 'French' },
  { code: 'de', label: 'German' },
  { code: 'pt', label: 'Portuguese' },
  { code: 'it', label: 'Italian' },
  { code: 'ar', label: 'Arabic' },
  { code: 'hi', label: 'Hindi' },
  { code: 'ja', label: 'Japanese' },
  { code: 'ko', label: 'Korean' },
  { code: 'ru', label: 'Russian' },
  { code: 'uk', label: 'Ukrainian' },
  { code: 'zh', label: 'Chinese (Simplified)' },
  { code: 'zh-Hant', label: 'Chinese (Traditional)' },
] as const;

export const isTranslationTarget = (language: string): boolean =>
  PAGE_TRANSLATION_TARGETS.some(({ code }) => code === language);

const MAX_ENTRIES = 100;

/** "en-US" becomes "en"; only Chinese keeps its script. */
export function normalizePageTranslationLanguage(value: unknown): string | null {
  if (typeof value !== 'string') return null;
  const [first = '', ...rest] = value.trim().toLowerCase().split(/[-_]+/).filter(Boolean);
  if (!/^[a-z]{2,3}$/.test(first)) return null;
  return first === 'zh' && rest.some((part) => ['hant', 'tw', 'hk', 'mo'].includes(part)) ? 'zh-Hant' : first;
}

export function normalizeTranslationHost(value: unknown): string | null {
  if (typeof value !== 'string' || value.length > 253) return null;
  const host = value.trim().toLowerCase().replace(/\.$/, '');
  return /^[a-z0-9.-]+$/.test(host) && !host.includes('..') ? host : null;
}

export function normalizeTranslationRules(value: unknown): TranslationRules {
  const raw = typeof value === 'object' && value !== null ? (value as Record<string, unknown>) : {};
  const list = (key: string, normalize: (entry: unknown) => string | null): string[] => {
    const entries = Array.isArray(raw[key]) ? raw[key].map(normalize).filter((entry) => entry !== null) : [];
    return [...new Set(entries)].slice(0, MAX_ENTRIES);
  };
  const target = normalizePageTranslationLanguage(raw.targetLanguage);
  return {
    targetLanguage: target && isTranslationTarget(target) ? target : 'en',
    alwaysLanguages: list('alwaysLanguages', normalizePageTranslationLanguage),
    neverLanguages: list('neverLanguages', normalizePageTranslationLanguage),
    alwaysSites: list('alwaysSites', normalizeTranslationHost),
    neverSites: list('neverSites', normalizeTranslationHost),
  };
}

/** A rule for a site takes precedence over one for a language, and "never" over "always". */
export function translationRuleDecision(
  rules: TranslationRules,
  page: { sourceLanguage: string; host: string },
): 'translate' | 'skip' | 'none' {
  const { sourceLanguage, host } = page;
  if (rules.neverSites.includes(host)) return 'skip';
  if (rules.alwaysSites.includes(host)) return 'translate';
  if (rules.neverLanguages.includes(sourceLanguage)) return 'skip';
  return rules.alwaysLanguages.includes(sourceLanguage) ? 'translate' : 'none';
}
