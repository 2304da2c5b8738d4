/*
 * Maps an outcome to a headline and a detail line: first a translation, then any other success as
 * a restored page, then failures by reason. The target language goes through `label`, while the
 * source language appears as its code in capitals.
 */
import type { TranslationOutcome } from '../../shared/bridge/translation.ts';

/** What the user is told about a translation, in two lines. */
export function translationFeedback(outcome: TranslationOutcome, label: (code: string) => string): [string, string] {
  if (outcome.ok && outcome.action === 'translated')
    return [
      `Page translated to ${label(outcome.targetLanguage)}`,
      `Detected ${outcome.sourceLanguage.toUpperCase()}. Page text stayed on this device. Chromium may download a language model.`,
    ];
  if (outcome.ok)
    return [
      'Original page restored',
      outcome.restoredNodes > 0 ? `Restored ${outcome.restoredNodes} text sections.` : 'This page was not translated.',
    ];
  switch (outcome.reason) {
    case 'unknown-source':
      return [
        "Couldn't detect this page's language",
        'The page did not declare a language and on-device detection is unavailable.',
      ];
    // The source language may be missing here: "de" gives "Detected DE.", and without a code the
    // sentence reads "Detected the selected language."
    case 'same-language':
      return [
        'Page is already in that language',
        `Detected ${outcome.sourceLanguage?.toUpperCase() ?? 'the selected language'}.`,
      ];
    case 'unavailable':
      return [
        'On-device translation is unavailable',
        'This Chromium build or language pair does not currently provide an on-device model. Page text was not sent anywhere.',
      ];
    case 'empty-page':
      return ['No page text to translate', 'Try again after the page finishes loading.'];
    // Any reason without a text of its own ends up here, so a new one still gets a message.
    default:
      return [
        'Page translation failed',
        'The original page was left unchanged and no text was sent to a remote service.',
      ];
  }
}
