/**
 * In a window's own page, the only one where the engine gives out its translator. Its models are fetched by the engine itself;
 * without a network it would wait for them for ever.
 */
import type { PageScripts } from '../../shared/page-scripts.ts';

type Pair = { sourceLanguage: string; targetLanguage: string };
type Translator = { translate(text: string): Promise<string>; destroy(): void };
type Monitor = { monitor(progress: EventTarget): void; signal: AbortSignal };
type Detector = { detect(text: string): Promise<{ detectedLanguage: string }[]>; destroy(): void };

declare global {
  var Translator: { availability(pair: Pair): Promise<string>; create(options: Pair & Monitor): Promise<Translator> };
  var LanguageDetector: { availability(): Promise<string>; create(): Promise<Detector> };
  var quibTranslators: Map<string, Promise<Translator>> | undefined;
}

const SILENCE_MS = 30_000;
/** One for each direction; the oldest go. */
const MOST_KEPT = 4;

const run: PageScripts['translator'] = async (order) => {
  if ('detect' in order) {
    if (!globalThis.LanguageDetector || (await LanguageDetector.availability()) !== 'available') return '';
    const detector = await LanguageDetector.create();
    const [first] = await detector.detect(order.detect).finally(() => detector.destroy());
    return first?.detectedLanguage ?? '';
  }
  const pair = { sourceLanguage: order.source, targetLanguage: order.target };
  if (!('text' in order)) return globalThis.Translator ? Translator.availability(pair) : 'unavailable';
  return (await translatorFor(pair)).translate(order.text);
};
export default run;

function translatorFor(pair: Pair): Promise<Translator> {
  const kept: NonNullable<typeof globalThis.quibTranslators> = (globalThis.quibTranslators ??= new Map());
  const key = `${pair.sourceLanguage} ${pair.targetLanguage}`;
  const known = kept.get(key);
  if (known) return known;
  const silence = new AbortController();
  let timer = setTimeout(() => silence.abort(), SILENCE_MS);
  const made = Translator.create({
    ...pair,
    signal: silence.signal,
    monitor: (progress) =>
      progress.addEventListener('downloadprogress', () => {
        clearTimeout(timer);
        timer = setTimeout(() => silence.abort(), SILENCE_MS);
      }),
  }).finally(() => clearTimeout(timer));
  kept.set(key, made);
  made.catch(() => kept.delete(key));
  for (const [oldest, translator] of kept) {
    if (kept.size <= MOST_KEPT) break;
    kept.delete(oldest);
    void translator.then((one) => one.destroy());
  }
  return made;
}
