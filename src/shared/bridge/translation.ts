/** Pages in another language. */
import { everyWindow, request } from './declared.ts';

/**
 * Check `ok` first, then `action`, to know which fields exist. A translation names both languages,
 * a restoration only counts its nodes, and a failure may lack either language, for instance when
 * the source is unknown.
 */
export type TranslationOutcome =
  | { ok: true; action: 'translated'; sourceLanguage: string; targetLanguage: string; translatedNodes: number }
  | { ok: true; action: 'restored'; restoredNodes: number }
  | { ok: false; reason: TranslationTrouble; sourceLanguage?: string; targetLanguage?: string };
export type TranslationTrouble =
  'invalid-target' | 'unknown-source' | 'same-language' | 'unavailable' | 'empty-page' | 'failed';

export type ModelState = 'available' | 'downloadable' | 'downloading' | 'unavailable';
export type PageTranslationInfo = { sourceLanguage: string; targetLanguage: string; availability: ModelState };

/**
 * Both fields are optional in either command, so whatever answers them must cope with a request
 * that names no page or no target language.
 */
type OfPage = { webContentsId?: number; targetLanguage?: string };

export const translationBridge = {
  commands: {
    'page-translation': request<(page: OfPage & { action: 'translate' | 'restore' }) => TranslationOutcome>({
      from: everyWindow,
    }),
    /** `host` is empty if the page is not a web page. */
    'page-translation-info': request<(page: OfPage) => (PageTranslationInfo & { host: string }) | null>({
      from: everyWindow,
    }),
  },
};
