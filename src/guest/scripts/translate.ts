/** Translates a page in place. The texts go to the window's own page, where the engine has its translator, and no further. */
import type { TranslationOutcome } from '../../shared/bridge/translation.ts';
import type { PageScripts } from '../../shared/page-scripts.ts';
import { normalizePageTranslationLanguage } from '../../shared/translation-rules.ts';
import { Translation } from '../translation.ts';

const MOST_TEXTS = 500;
const MOST_CHARACTERS = 100_000;
const SAMPLE = 10_000;
const MOST_FRAMES = 64;
const MOST_DOCUMENTS = 16;

declare global {
  /** Each document's translation, so that frames can be restored as well. */
  var quibTranslations: Map<Document, Translation> | undefined;
}

const run: PageScripts['translate'] = async (order) => {
  const current = (globalThis.quibTranslations ??= new Map());
  const restore = () => {
    let restored = 0;
    for (const translation of current.values()) restored += translation.undo();
    current.clear();
    return Math.min(restored, MOST_TEXTS);
  };
  if (order === 'restore') return { ok: true, action: 'restored', restoredNodes: restore() };

  const { target, frames } = order;
  restore();
  let texts = 0;
  let first = '';
  let trouble: TranslationOutcome | null = null;
  let characters = 0;
  for (const page of frames ? documents() : [document]) {
    const left = { nodes: MOST_TEXTS - texts, characters: MOST_CHARACTERS - characters };
    if (left.nodes <= 0 || left.characters <= 0) break;
    const source = await languageOf(page);
    if (!source || source === target || !page.body) {
      const reason = !source ? 'unknown-source' : source === target ? 'same-language' : 'empty-page';
      trouble ??= { ok: false, reason, ...(source && { sourceLanguage: source }), targetLanguage: target };
      continue;
    }
    const translation = new Translation(
      page,
      left,
      (text) => quibHost.invoke('quib:translate', source, target, text) as Promise<string>,
    );
    current.set(page, translation);
    await translation.run();
    characters += translation.characters;
    if (translation.count === 0) {
      current.delete(page);
      continue;
    }
    texts += translation.count;
    first ||= source;
  }
  if (texts > 0)
    return { ok: true, action: 'translated', sourceLanguage: first, targetLanguage: target, translatedNodes: texts };
  return trouble ?? { ok: false, reason: 'empty-page' };
};
export default run;

/** The language that the page declares, or else the detected one. */
async function languageOf(page: Document): Promise<string | null> {
  const declared = normalizePageTranslationLanguage(page.documentElement?.lang);
  if (declared) return declared;
  const sample = page.body?.innerText.trim().slice(0, SAMPLE);
  return sample ? normalizePageTranslationLanguage(await quibHost.invoke('quib:detect-language', sample)) : null;
}

/** The page and its visible same-site frames. */
function documents(): Document[] {
  const found = [document];
  let looked = 0;
  for (const page of found) {
    for (const frame of page.querySelectorAll<HTMLIFrameElement>('iframe, frame')) {
      if (++looked > MOST_FRAMES || found.length >= MOST_DOCUMENTS) return found;
      const inner =
        frame.checkVisibility({ visibilityProperty: true }) && !frame.closest('[aria-hidden=true]') && open(frame);
      if (inner && inner.body && !found.includes(inner)) found.push(inner);
    }
  }
  return found;
}

function open(frame: HTMLIFrameElement): Document | null {
  try {
    return frame.contentWindow?.origin === origin ? frame.contentDocument : null;
  } catch {
    return null;
  }
}
