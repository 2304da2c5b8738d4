import { useState } from 'react';
import { useDispatch, useStore } from '../state/store-context.ts';
import { Dialog } from '../ui/overlay/index.ts';
import { ask } from '../ui/shell.ts';
import './dialogs.css';

const TYPES: Record<string, string> = {
  cookies: 'Cookies',
  cache: 'Cache',
  localStorage: 'Local storage',
  indexedDB: 'IndexedDB',
  serviceWorkers: 'Service workers',
};

/** The last choice holds for the next opening. */
let lastChoice = { wide: false, types: Object.keys(TYPES) };

export function ClearDataDialog() {
  const host = useStore((state) => state.ui.clearData?.host.toLowerCase());
  return host ? <ClearDataForm key={host} host={host} /> : null;
}

function ClearDataForm({ host }: { host: string }) {
  const dispatch = useDispatch();
  const [choice, setChoice] = useState(lastChoice);
  const [running, setRunning] = useState(false);
  const base = host.split('.').filter(Boolean).slice(-2).join('.') || host;
  const choose = (next: Partial<typeof lastChoice>) => setChoice((lastChoice = { ...choice, ...next }));
  const close = () => dispatch({ ui: { clearData: null } });
  const clear = async () => {
    setRunning(true);
    await ask('clear-site-data', { domain: choice.wide ? base : host, subdomains: choice.wide, types: choice.types });
    setRunning(false);
    close();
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
            <input type="radio" name="scope" checked={!choice.wide} onChange={() => choose({ wide: false })} />
            <b className="cut">{host}</b>
            <span>this exact site</span>
          </label>
          <label>
            <input type="radio" name="scope" checked={choice.wide} onChange={() => choose({ wide: true })} />
            <b className="cut">*.{base}</b>
            <span>this domain & all subdomains</span>
          </label>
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
        <div className="form-actions">
          <button type="button" className="button" onClick={close}>
            Cancel
          </button>
          <button type="submit" className="button danger" disabled={running || choice.types.length === 0}>
            {running ? 'Clearing…' : 'Clear data'}
          </button>
        </div>
      </form>
    </Dialog>
  );
}
