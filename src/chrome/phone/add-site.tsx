/** Adds an app to the phone's dock: one of the catalog, or one with a name and a picture of one's own. */
import { host } from '#host';
import { ArrowLeft, Plus, RotateCw } from 'lucide-react';
import { useCallback, useEffect, useRef, useState } from 'react';
import type { CatalogSite } from '../../shared/records.ts';
import { settings } from '../state/boot-record.ts';
import { useDispatch, useStore } from '../state/store-context.ts';
import { appTile } from '../ui/app-tile.ts';
import { MobileSheet } from './sheet.tsx';
import { tap } from '../ui/tap.ts';
import { TileIcon } from '../ui/tile-icon.tsx';

const ICON_COUNT = 34;
const ASK_TIMEOUT_MS = 12_000;
/** How long the field waits before opening the keyboard. Opening it while the sheet slides up would shake the sheet. */
const FOCUS_AFTER_MS = 60;
const iconUrl = (index: number): string =>
  `${settings().serviceOrigin}/dock-icons/cat-${String(index).padStart(2, '0')}.webp`;

export function MobileAddSite() {
  return useStore(({ ui }) => ui.appStore) ? <AddSite /> : null;
}

function AddSite() {
  const dispatch = useDispatch();
  const close = () => dispatch({ ui: { appStore: null } });
  const [isOwn, setOwn] = useState(false);
  const [name, setName] = useState('');
  const [icon, setIcon] = useState(() => Math.floor(Math.random() * ICON_COUNT));
  const catalog = useCatalog();
  const add = (site: CatalogSite) => {
    void host.phone?.tell('add-catalog-site', site);
    close();
  };
  const create = () => {
    if (!name.trim()) return;
    void host.phone?.tell('create-site', { name: name.trim(), icon: iconUrl(icon) });
    close();
  };
  return (
    <MobileSheet label="Add a site" onClose={close} data-id="add-site">
      {isOwn ? (
        <CreateOwn
          name={name}
          icon={icon}
          onName={setName}
          onIcon={setIcon}
          onCreate={create}
          onBack={() => setOwn(false)}
        />
      ) : (
        <Catalog {...catalog} onAdd={add} onOwn={() => setOwn(true)} />
      )}
    </MobileSheet>
  );
}

type CatalogState = { sites: CatalogSite[]; isFetching: boolean; isAnswered: boolean; retry(): void };

/** The apps to choose from. The app sends the list on its own, so this only knows how long to wait. */
function useCatalog(): CatalogState {
  const { sites, status } = useStore(({ ui }) => ({ sites: ui.siteCatalog, status: ui.siteCatalogStatus }));
  const [isAsking, setAsking] = useState(true);
  const [attempt, setAttempt] = useState(0);
  useEffect(() => {
    let isOver = false;
    const settle = () => {
      if (!isOver) setAsking(false);
    };
    setAsking(true);
    const timer = setTimeout(settle, ASK_TIMEOUT_MS);
    host.bridge.invoke('sites-catalog').catch(settle);
    return () => {
      isOver = true;
      clearTimeout(timer);
    };
  }, [attempt]);
  const before = useRef(status);
  useEffect(() => {
    if (status !== before.current && (status === 'ready' || status === 'error')) setAsking(false);
    before.current = status;
  }, [status]);
  return {
    sites: sites ?? [],
    isFetching: (isAsking || status === 'loading') && (attempt > 0 || status !== 'ready'),
    isAnswered: status === 'ready',
    retry: useCallback(() => setAttempt((count) => count + 1), []),
  };
}

function Catalog({
  sites,
  isFetching,
  isAnswered,
  retry,
  onAdd,
  onOwn,
}: CatalogState & { onAdd(site: CatalogSite): void; onOwn(): void }) {
  const [headline, detail] = isFetching
    ? ['Loading the app catalog…', 'Fetching the list from quibnet']
    : isAnswered
      ? ['No apps in the catalog', 'Nothing is listed on quibnet right now']
      : ['App catalog not loaded', 'quibnet did not answer — retry, or create your own'];
  return (
    <>
      <header className="mm-head">
        <span className="cut">Add a site</span>
        <button type="button" className="button" {...tap(onOwn)}>
          Create your own
        </button>
      </header>
      {sites.map((site) => (
        <button
          key={site.appId}
          type="button"
          className="mm-row"
          aria-label={`Add ${site.title} to the dock`}
          {...tap(() => onAdd(site))}
        >
          <TileIcon icon={site.icon} tile={appTile(site.url)} letterSize={14} className="mm-site" />
          <span className="mm-text">
            <span className="cut" dir="auto">
              {site.title}
            </span>
          </span>
          <Plus aria-hidden />
        </button>
      ))}
      {sites.length === 0 ? (
        <div className="mm-empty" role="status">
          {isFetching ? <span className="spinner" /> : null}
          <b>{headline}</b>
          <span>{detail}</span>
          {isFetching ? null : (
            <button type="button" className="button" aria-label="Retry loading the app catalog" {...tap(retry)}>
              <RotateCw size={14} aria-hidden />
              Retry
            </button>
          )}
        </div>
      ) : null}
    </>
  );
}

type OwnProps = {
  name: string;
  icon: number;
  onName(name: string): void;
  onIcon(index: number): void;
  onCreate(): void;
  onBack(): void;
};

function CreateOwn({ name, icon, onName, onIcon, onCreate, onBack }: OwnProps) {
  const field = useRef<HTMLInputElement>(null);
  useEffect(() => {
    const timer = setTimeout(() => field.current?.focus(), FOCUS_AFTER_MS);
    return () => clearTimeout(timer);
  }, []);
  return (
    <>
      <header className="mm-head">
        <button type="button" className="icon-button" aria-label="Back to the catalog" {...tap(onBack)}>
          <ArrowLeft size={17} />
        </button>
        <span className="cut">Create your own</span>
        <button type="button" className="button primary" disabled={!name.trim()} {...tap(onCreate)}>
          Create
        </button>
      </header>
      <div className="mm-own">
        <img src={iconUrl(icon)} alt="" width={44} height={44} />
        <input
          ref={field}
          className="field"
          value={name}
          placeholder="Name"
          aria-label="Name"
          autoCapitalize="words"
          autoCorrect="off"
          spellCheck={false}
          enterKeyHint="done"
          onChange={(event) => onName(event.target.value)}
          onKeyDown={(event) => {
            if (event.key !== 'Enter' || event.nativeEvent.isComposing) return;
            event.preventDefault();
            onCreate();
          }}
        />
      </div>
      <div className="mm-icons">
        {Array.from({ length: ICON_COUNT }, (_, index) => (
          <button
            key={iconUrl(index)}
            type="button"
            aria-label={`Icon ${index + 1}`}
            aria-pressed={index === icon}
            {...tap(() => onIcon(index))}
          >
            <img src={iconUrl(index)} alt="" />
          </button>
        ))}
      </div>
    </>
  );
}
