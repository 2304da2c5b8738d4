import type { MouseEvent } from 'react';
import { useStore } from '../../state/store-context.ts';
import { cmdKOpenDisposition, type Disposition } from './results.ts';
import { searchProviders, useSearchQueryUrl } from '../../state/search-providers.ts';
import { canSuggest } from './suggestions.ts';

type SearchWithProps = {
  text: string;
  consent: boolean;
  onSearch(url: string, disposition: Disposition): void;
  onConsent(): void;
};

/** Offers to search for the same text with another search engine, and asks whether a search service may see it while it is typed. */
export function SearchWith({ text, consent, onSearch, onConsent }: SearchWithProps) {
  const current = useSearchQueryUrl();
  const ordinary = useStore((state) => !state.privateWindow && !state.profile);
  const providers = searchProviders().toSorted(
    (a, b) => Number(b.queryUrl === current) - Number(a.queryUrl === current),
  );
  /** Acts on mouse down, like every row of the palette. A key press arrives as a click without a count. */
  const onPress = (act: (event: MouseEvent) => void) => ({
    onMouseDown: (event: MouseEvent) => {
      event.preventDefault();
      if (event.button !== 2) act(event);
    },
    onClick: (event: MouseEvent) => {
      if (event.detail === 0) act(event);
    },
  });
  return (
    <div className="cmdk-with">
      <span>Search with</span>
      {providers.map((provider) => (
        <button
          key={provider.id}
          type="button"
          {...onPress((event) =>
            onSearch(provider.url(text), event.type === 'click' ? 'current' : cmdKOpenDisposition(event)),
          )}
        >
          {provider.name}
          {provider.queryUrl === current ? <i>default</i> : null}
        </button>
      ))}
      {!canSuggest() ? null : ordinary ? (
        <button
          type="button"
          className="remote"
          aria-pressed={consent}
          {...onPress(onConsent)}
          data-tip="When enabled, search text is sent after a short pause. URLs, email-like text, private, guest, and profile windows are excluded."
        >
          Remote suggestions: {consent ? 'On' : 'Off'}
        </button>
      ) : (
        <span>Remote suggestions unavailable in this window</span>
      )}
    </div>
  );
}
