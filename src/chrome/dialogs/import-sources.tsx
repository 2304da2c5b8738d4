/** Where people import data from another browser: a card for new users, and a section in the settings. */
import { useEffect, useState } from 'react';
import type { BrowserDataCategory, BrowserDataSource } from '../../shared/import-records.ts';
import { ask, tell } from '../host/vantle.ts';
import { onlyInOrdinaryWindows } from '../state/command.ts';
import { reviewImport } from '../state/import-review.ts';
import { useDispatch, useStore } from '../state/store-context.ts';
import './import.css';

const CATEGORIES: Record<BrowserDataCategory, string> = {
  bookmarks: 'bookmarks',
  history: 'history',
  'bookmarks-history': 'bookmarks & history',
  settings: 'settings',
};

const canImportBrowserData = () => useStore((state) => onlyInOrdinaryWindows(state) === null);

/** Reads what the user selected. This may take a moment, during which nothing else can be selected. */
function useImport() {
  const dispatch = useDispatch();
  const [reading, setReading] = useState<string | null>(null);
  const start = (sourceId = '') => {
    setReading(sourceId);
    void reviewImport(dispatch, sourceId).finally(() => setReading(null));
  };
  return { reading, start };
}

function useBrowserDataSources(): { loading: boolean; sources: BrowserDataSource[] } {
  const [sources, setSources] = useState<BrowserDataSource[] | null>(null);
  useEffect(() => {
    void ask('browser-data-sources').then((answer) => setSources(answer?.ok ? answer.sources : []));
  }, []);
  return { loading: sources === null, sources: sources ?? [] };
}

type SourceListProps = {
  sources: BrowserDataSource[];
  reading: string | null;
  onImport(source: BrowserDataSource): void;
};

const BrowserSourceList = ({ sources, reading, onImport }: SourceListProps) => (
  <ul className="import-sources scrolls">
    {sources.map((source) => (
      <li key={source.id}>
        <button type="button" disabled={reading !== null} onClick={() => onImport(source)}>
          <b>{source.browser}</b>
          <span className="cut">{source.profile}</span>
          <span>{reading === source.id ? 'Reading…' : CATEGORIES[source.category]}</span>
        </button>
      </li>
    ))}
  </ul>
);

/** The user's last selection, and which data of that browser's profile has been imported. */
type Begun = Pick<BrowserDataSource, 'browser' | 'profile' | 'category'> & { taken: BrowserDataCategory[] };

/**
 * The card for new users. It has its own place in the sidebar, since it would cover what people use in pages. It is offered once, until the
 * user has looked at some data or declines. After importing one kind of data from a browser, such as bookmarks, the user is offered the
 * other kinds for the rest of this run.
 */
export function BrowserDataOnboarding() {
  const isAllowed = canImportBrowserData();
  const isPrimary = useStore((state) => state.primaryWindow);
  const hasReview = useStore(({ ui }) => !!ui.bookmarkImportReview);
  const hasImported = useStore(({ ui }) => !!ui.hasImported);
  const isEligible = isAllowed && isPrimary;
  const [done, setDone] = useState<boolean | null>(null);
  const [begun, setBegun] = useState<Begun | null>(null);
  const dismiss = () => {
    setDone(true);
    tell('browser-data-onboarding-dismiss');
  };
  useEffect(() => {
    if (isEligible)
      void ask('browser-data-onboarding-status').then((answer) =>
        setDone(!answer || !('done' in answer) || answer.done),
      );
  }, [isEligible]);
  useEffect(() => {
    if (hasReview) dismiss();
  }, [hasReview]);
  useEffect(() => {
    if (hasImported) setBegun((old) => old && { ...old, taken: [...old.taken, old.category] });
  }, [hasImported]);
  if (!isEligible || hasReview || (done !== false && !begun)) return null;
  return (
    <Offer
      begun={done ? begun : null}
      onPick={({ browser, profile, category }) =>
        setBegun((old) => ({
          browser,
          profile,
          category,
          taken: old?.browser === browser && old.profile === profile ? old.taken : [],
        }))
      }
      onDismiss={() => {
        setBegun(null);
        dismiss();
      }}
    />
  );
}

type OfferProps = { begun: Begun | null; onPick(source: BrowserDataSource): void; onDismiss(): void };

/** Offers the browsers that have data, or shows nothing if there are none: the settings have a button for files. */
function Offer({ begun, ...rest }: OfferProps) {
  const { sources } = useBrowserDataSources();
  const offered = begun?.taken.length
    ? sources.filter(
        ({ browser, profile, category }) =>
          browser === begun.browser && profile === begun.profile && !begun.taken.includes(category),
      )
    : sources;
  return offered.length > 0 ? <OfferCard sources={offered} {...rest} /> : null;
}

function OfferCard({ sources, onPick, onDismiss }: Omit<OfferProps, 'begun'> & { sources: BrowserDataSource[] }) {
  const { reading, start } = useImport();
  return (
    <section className="import-card" aria-label="Bring your browser data" data-id="import-card">
      <h2>Bring your browser data</h2>
      <p>Choose a detected browser source. You’ll review categories before anything is added.</p>
      <BrowserSourceList
        sources={sources}
        reading={reading}
        onImport={(source) => {
          onPick(source);
          start(source.id);
        }}
      />
      <div className="form-actions">
        <button type="button" className="button" onClick={onDismiss}>
          Not now
        </button>
        <button type="button" className="button" disabled={reading !== null} onClick={() => start()}>
          Choose another file…
        </button>
      </div>
    </section>
  );
}

export function BrowserDataSettingsEntry() {
  const dispatch = useDispatch();
  const { loading, sources } = useBrowserDataSources();
  if (!canImportBrowserData()) return null;
  const start = (sourceId?: string) => {
    dispatch({ ui: { dialog: null } });
    void reviewImport(dispatch, sourceId);
  };
  return (
    <section className="import-entry" aria-label="Browser data">
      <h2>Browser data</h2>
      <p>Choose from browser profiles found on this computer. No profile is read until you select it.</p>
      {loading ? (
        <p>Checking installed browsers…</p>
      ) : sources.length === 0 ? (
        <p>No supported local browser profiles were found.</p>
      ) : (
        <BrowserSourceList sources={sources} reading={null} onImport={({ id }) => start(id)} />
      )}
      <button type="button" className="button" onClick={() => start()}>
        Choose another file…
      </button>
    </section>
  );
}
