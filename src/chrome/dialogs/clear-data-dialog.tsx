import { useEffect, useState } from 'react';
import { shownHost } from '../../shared/shown-host.ts';
import { ask } from '../host/vantle.ts';
import { browsingHistory } from '../state/browsing-history.ts';
import { useDispatch, useStore } from '../state/store-context.ts';
import { FormEnd } from '../ui/form-end.tsx';
import { Dialog } from '../ui/overlay/index.ts';
import './dialogs.css';

const TYPES: Record<string, string> = {
  cookies: 'Cookies',
  cache: 'Cache',
  localStorage: 'Local storage',
  indexedDB: 'IndexedDB',
  serviceWorkers: 'Service workers',
};

/** Restored when the dialog next opens. */
let lastChoice = { wide: false, types: Object.keys(TYPES) };

export function ClearDataDialog() {
  const host = useStore((state) => state.ui.clearData?.host.toLowerCase());
  return host ? <ClearDataForm key={host} host={host} /> : null;
}

function ClearDataForm({ host }: { host: string }) {
  const dispatch = useDispatch();
  const [choice, setChoice] = useState(lastChoice);
  const [running, setRunning] = useState(false);
  const [failed, setFailed] = useState(false);
  const [base, setBase] = useState<string | null>(null);
  // The public suffix list is as large as the rest of a dialog's code, so it is loaded on demand.
  useEffect(
    () => void import('../../shared/own-domain.ts').then(({ ownDomainOf }) => setBase(ownDomainOf(host))),
    [host],
  );
  const wide = choice.wide && base !== null;
  const choose = (next: Partial<typeof lastChoice>) => setChoice((lastChoice = { ...choice, ...next }));
  const close = () => dispatch({ ui: { clearData: null } });
  const clear = async () => {
    setRunning(true);
    setFailed(false);
    const { types } = choice;
    const answer = await ask(
      'clear-site-data',
      wide
        ? { domain: base, subdomains: true, types, origins: visitedOrigins(base) }
        : { domain: host, subdomains: false, types },
    );
    setRunning(false);
    if (answer && !answer.ok && answer.reason === 'failed') setFailed(true);
    else close();
  };
  const toggle = (type: string) =>
    choose({ types: Object.keys(TYPES).filter((id) => choice.types.includes(id) !== (id === type)) });
  return (
    <Dialog title="Clear site data" width={400} hideHeader onClose={close} data-id="clear-data">
      <form
        className="form"
        onSubmit={(event) => {
          event.preventDefault();
          void clear();
        }}
      >
        <h2>Clear site data</h2>
        <fieldset className="checks">
          <legend>Scope</legend>
          <label>
            <input type="radio" name="scope" checked={!wide} onChange={() => choose({ wide: false })} />
            <SiteName name={host} />
            <span>this exact site</span>
          </label>
          {base !== null && (
            <label>
              <input type="radio" name="scope" checked={wide} onChange={() => choose({ wide: true })} />
              <SiteName name={`*.${base}`} />
              <span>this domain & all subdomains</span>
            </label>
          )}
        </fieldset>
        <fieldset className="checks">
          <legend>Data to clear</legend>
          {Object.entries(TYPES).map(([id, label]) => (
            <label key={id}>
              <input type="checkbox" checked={choice.types.includes(id)} onChange={() => toggle(id)} />
              {label}
            </label>
          ))}
        </fieldset>
        <FormEnd error={failed && 'Not everything could be cleared. Try again.'} onCancel={close}>
          <button type="submit" className="button danger" disabled={running || choice.types.length === 0}>
            {running ? 'Clearing…' : 'Clear data'}
          </button>
        </FormEnd>
      </form>
    </Dialog>
  );
}

/** A site's name. A long one is cut at the start: its end says whose site it is. */
const SiteName = ({ name }: { name: string }) => (
  <b className="cut path" data-tip={name}>
    <bdi>{shownHost(name)}</bdi>
  </b>
);

function visitedOrigins(domain: string): string[] {
  const origins = browsingHistory()
    .read()
    .history.map(({ url }) => URL.parse(url))
    .filter((url) => url !== null && `.${url.hostname}`.endsWith(`.${domain}`))
    .map((url) => url!.origin);
  return [...new Set(origins)];
}
