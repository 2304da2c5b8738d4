/** Suggestions from a search service. The service gets to see what is typed, so the user has to agree first. */
import { host } from '#host';
import { useEffect, useState } from 'react';
import { settings } from '../../state/boot-record.ts';
import type { PageStorage } from '../../state/storage.ts';
import { omniIcon } from '../../ui/omni.ts';

export const REMOTE_SUGGESTION_CONSENT_KEY = 'quib-browser-remote-suggestions-v1';
const PAUSE_MS = 300;

/** Whether there is a service to ask. Without one, the user isn't asked for consent. */
export const canSuggest = (): boolean => settings().remoteSuggestEndpoint.startsWith('https:');

type ReadStorage = Pick<PageStorage, 'getItem'>;

export function remoteSuggestionConsent(storage: ReadStorage): boolean {
  try {
    const record: unknown = JSON.parse(storage.getItem(REMOTE_SUGGESTION_CONSENT_KEY) ?? 'null');
    const { version, enabled, consentedAt } = (record ?? {}) as Record<string, unknown>;
    return version === 1 && enabled === true && Number.isFinite(consentedAt);
  } catch {
    return false;
  }
}

export function setRemoteSuggestionConsent(
  storage: Pick<PageStorage, 'setItem'>,
  enabled: boolean,
  now = Date.now(),
): void {
  storage.setItem(REMOTE_SUGGESTION_CONSENT_KEY, JSON.stringify({ version: 1, enabled, consentedAt: now }));
}

/** Suggestions for what is typed. Requested after a pause in typing, one at a time; another key cancels the request. */
export function useRemoteSuggestions(text: string, allowed: boolean): string[] {
  const [found, setFound] = useState<string[]>([]);
  useEffect(() => {
    setFound((old) => (old.length ? [] : old));
    if (!allowed || omniIcon(text) !== 'search') return;
    let requestId: string | null = null;
    const timer = setTimeout(() => {
      const id = crypto.randomUUID();
      requestId = id;
      const show = (suggestions: unknown) => {
        if (requestId !== id) return;
        requestId = null;
        setFound(Array.isArray(suggestions) ? suggestions.filter((entry) => typeof entry === 'string') : []);
      };
      host.desktop?.bridge.remoteSuggestions.request({ requestId: id, query: text }).then(
        (answer) => show(answer?.ok ? answer.suggestions : null),
        () => show(null),
      );
    }, PAUSE_MS);
    return () => {
      clearTimeout(timer);
      if (!requestId) return;
      host.desktop?.bridge.remoteSuggestions.cancel(requestId).catch(() => {});
      requestId = null;
    };
  }, [text, allowed]);
  return found;
}
