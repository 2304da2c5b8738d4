/*
 * Shows what the inspected page has stored, one area at a time, and lets the user change it. A
 * single dump holds the areas together, so switching between them sends no request. The dump is
 * read on mounting, when the page's document changes, on Refresh, and after a change that
 * succeeded. Rows don't touch the dump: they pass a request up, and the list is rebuilt from the
 * next answer. If a request fails, its message takes the place of the entries.
 */
import { RotateCw, Trash2 } from 'lucide-react';
import { type FormEvent, useCallback, useEffect, useState } from 'react';
import type { SeenCookie, StorageDump } from '../../../shared/inspected.ts';
import { IconButton } from '../../ui/icon-button.tsx';
import { Pick } from './tools.tsx';
import { useSeenPage } from './seen-page.ts';

const AREAS = { cookies: 'Cookies', local: 'Local storage', session: 'Session storage' };
type Area = keyof typeof AREAS;
type Entry = { key: string; value: string; more?: string };

export function Storage() {
  const page = useSeenPage();
  const [area, setArea] = useState<Area>('cookies');
  // Null until the first answer, a string if a request failed, otherwise the dump. The checks
  // below test `dump &&` before `typeof`, because `typeof null` is 'object' too.
  const [dump, setDump] = useState<StorageDump | string | null>(null);
  const { document } = page;
  // Keeps its identity as long as the page object is the same, so the effect below runs again for
  // a new document and not after every render.
  const read = useCallback(
    () => page.ask<StorageDump>('storage').then(setDump, (error: Error) => setDump(error.message)),
    [page],
  );
  // biome-ignore lint/correctness/useExhaustiveDependencies: another page has other entries
  useEffect(() => void read(), [read, document]);
  const change = (request: 'storage.set' | 'storage.remove', key: string, value?: string) =>
    void page.ask(request, { area, key, value }).then(read, (error: Error) => setDump(error.message));

  const entries = dump && typeof dump === 'object' ? entriesOf(dump, area) : [];
  return (
    <div className="inspect-view" data-id="inspect-storage">
      <div className="panel-tools">
        <IconButton label="Refresh" onClick={() => void read()}>
          <RotateCw />
        </IconButton>
        <Pick label="Kind" value={area} options={AREAS} onPick={setArea} />
        {dump && typeof dump === 'object' ? <span className="cut">{dump.origin}</span> : null}
      </div>
      <div className="inspect-entries scrolls">
        {typeof dump === 'string' ? <p className="panel-empty">{dump}</p> : null}
        {entries.map((entry) => (
          <StoredEntry key={`${area} ${entry.key} ${entry.value} ${entry.more}`} entry={entry} onChange={change} />
        ))}
        {dump && typeof dump === 'object' && entries.length === 0 ? (
          <p className="panel-empty">Nothing is stored here.</p>
        ) : null}
        <NewEntry key={area} onAdd={(key, value) => change('storage.set', key, value)} />
      </div>
    </div>
  );
}

type EntryProps = {
  entry: Entry;
  onChange(request: 'storage.set' | 'storage.remove', key: string, value?: string): void;
};

function StoredEntry({ entry: { key, value, more }, onChange }: EntryProps) {
  // The value is only the initial text. The parent's key contains the value, so a value that
  // differs after a new read mounts a new row instead of leaving the old text in the field.
  const [text, setText] = useState(value);
  const save = () => text !== value && onChange('storage.set', key, text);
  return (
    <div className="inspect-entry">
      <span className="cut" data-tip={key}>
        {key}
      </span>
      <input
        className="field"
        aria-label={`Value of ${key}`}
        spellCheck={false}
        value={text}
        onChange={(event) => setText(event.target.value)}
        onBlur={save}
        onKeyDown={(event) => event.key === 'Enter' && save()}
      />
      {more === undefined ? null : <small className="cut">{more}</small>}
      <IconButton label={`Delete ${key}`} onClick={() => onChange('storage.remove', key)}>
        <Trash2 />
      </IconButton>
    </div>
  );
}

function NewEntry({ onAdd }: { onAdd(key: string, value: string): void }) {
  const add = (event: FormEvent<HTMLFormElement>) => {
    event.preventDefault();
    const form = new FormData(event.currentTarget);
    const key = String(form.get('key'));
    // Without a name nothing is sent and the typed value stays in the form. An empty value is
    // accepted.
    if (!key) return;
    onAdd(key, String(form.get('value')));
    event.currentTarget.reset();
  };
  return (
    <form className="inspect-entry" onSubmit={add}>
      <input className="field" name="key" aria-label="New name" placeholder="New name" spellCheck={false} />
      <input className="field" name="value" aria-label="New value" placeholder="Value" spellCheck={false} />
      <button type="submit" className="button">
        Add
      </button>
    </form>
  );
}

/**
 * Cookies arrive as objects and the other areas as pairs of key and value. Only cookies get
 * `more`, so only their rows show a third column.
 */
const entriesOf = (dump: StorageDump, area: Area): Entry[] =>
  area === 'cookies'
    ? dump.cookies.map((cookie) => ({ key: cookie.name, value: cookie.value, more: rulesOf(cookie) }))
    : dump[area].map(([key, value]) => ({ key, value }));

/**
 * `expires` is in seconds while Date takes milliseconds. A cookie for a.test with path '/',
 * expires 0 and only `secure` set gives "a.test/ · until the browser is closed · Secure"; the
 * flags that are off are filtered out.
 */
const rulesOf = ({ domain, path, expires, httpOnly, secure, sameSite }: SeenCookie): string =>
  [
    domain + path,
    expires ? `until ${new Date(expires * 1000).toLocaleString()}` : 'until the browser is closed',
    httpOnly && 'HttpOnly',
    secure && 'Secure',
    sameSite && `SameSite ${sameSite}`,
  ]
    .filter(Boolean)
    .join(' · ');
