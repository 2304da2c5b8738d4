/*
 * Lists the requests of the inspected page with a bar for when each one ran, and shows the details
 * of a chosen one. Network filters and sorts the shared page's requests, then works out the begin
 * and span that every Row needs to place its bar on the same scale. Speed, cache and clearing are
 * passed on to the page object; only the filter, the choice and Keep log are held here. Pairs and
 * time also serve the performance view.
 */
import { RotateCw, Trash2, X } from 'lucide-react';
import { useState } from 'react';
import type { NetworkEntry, Phases } from '../../../shared/inspected.ts';
import { IconButton } from '../../ui/icon-button.tsx';
import { LongList } from '../../ui/long-list.tsx';
import { fileOf } from './console.tsx';
import { Filter, Pick } from './tools.tsx';
import { useSeenPage } from './seen-page.ts';

const ROW = 26;
/**
 * The keys are the values passed to page.setSpeed, so a label can be reworded freely but a key
 * can't.
 */
const SPEEDS: Record<string, string> = {
  online: 'Full speed',
  '4g': 'Slow 4G',
  '3g': '3G',
  '2g': 'Slow 2G',
  offline: 'Offline',
};
/**
 * The order of the keys is the order under Timing. The type demands a label for each phase, so a
 * new phase doesn't compile until it has one.
 */
const PHASES: Record<keyof Phases, string> = {
  queued: 'Queued',
  lookup: 'Name lookup',
  connect: 'Connecting',
  send: 'Sending',
  wait: 'Waiting for the server',
  receive: 'Receiving',
};

export function Network() {
  const page = useSeenPage();
  const [words, setWords] = useState('');
  const [keeps, setKeeps] = useState(false);
  const [chosen, setChosen] = useState<string | null>(null);
  const wanted = words.toLowerCase();
  // The sort works in place, but on the array that filter has just made, so the page's own list
  // keeps its order.
  const requests = page.requests
    .filter(({ document, url }) => (keeps || document >= page.document) && url.toLowerCase().includes(wanted))
    .sort((a, b) => a.start - b.start);
  // Searched among the filtered requests, so the details vanish when the filter hides the request.
  // The choice is kept, and they return when the request does.
  const detail = requests.find(({ id }) => id === chosen);
  // After sorting, the first request is the earliest. Without requests the time starts at 0.
  const begin = requests[0]?.start ?? 0;
  // The time from the first start to the latest end. Requests at 1000 for 200 ms and at 1100 for
  // 400 ms end 200 and 500 after the begin, so the span is 500. At least 1 keeps Row from dividing
  // by 0 and gives an empty list a usable value.
  const span = Math.max(1, ...requests.map(({ start, duration }) => start + duration - begin));
  return (
    <div className="inspect-view" data-id="inspect-network">
      <div className="panel-tools">
        <IconButton label="Reload page" onClick={() => void page.ask('network.reload').catch(() => {})}>
          <RotateCw />
        </IconButton>
        <IconButton label="Clear requests" onClick={() => page.clearRequests()}>
          <Trash2 />
        </IconButton>
        <Filter label="Filter requests" words={words} onChange={setWords} />
        <Pick
          label="Speed"
          tip="Applies until you close the inspector"
          value={page.speed}
          options={SPEEDS}
          onPick={(speed) => page.setSpeed(speed)}
        />
        <label>
          <input type="checkbox" checked={page.isCacheOff} onChange={() => page.setCacheOff(!page.isCacheOff)} />
          No cache
        </label>
        <label data-tip="Include requests from earlier pages in this tab">
          <input type="checkbox" checked={keeps} onChange={() => setKeeps(!keeps)} />
          Keep log
        </label>
      </div>
      <div className="inspect-split">
        <div className="inspect-requests scrolls">
          <div className="inspect-request head">
            <span>Name</span>
            <span>Status</span>
            <span>Type</span>
            <span>Size</span>
            <span>Time</span>
            <span className="inspect-bar">When</span>
          </div>
          <LongList items={requests} height={ROW}>
            {(request) => (
              <Row
                request={request}
                isChosen={request.id === chosen}
                begin={begin}
                span={span}
                onChoose={() => setChosen(request.id === chosen ? null : request.id)}
              />
            )}
          </LongList>
          {requests.length === 0 ? (
            <p className="panel-empty">{wanted ? 'No matching requests.' : 'No requests yet.'}</p>
          ) : null}
        </div>
        {detail ? <Detail request={detail} onClose={() => setChosen(null)} /> : null}
      </div>
      <p className="inspect-sum">
        {requests.length} request{requests.length === 1 ? '' : 's'} ·{' '}
        {bytes(requests.reduce((sum, { size }) => sum + size, 0))} · {requests.length ? time(span) : '0 ms'}
      </p>
    </div>
  );
}

type RowProps = { request: NetworkEntry; isChosen: boolean; begin: number; span: number; onChoose(): void };

/**
 * Places the bar in percent of the span. With a begin of 1000 and a span of 500, a request at 1100
 * that took 400 ms starts at 20% and is 80% wide. A running one has no final duration, so its bar
 * gets the full width and its time is shown as dots.
 */
function Row({ request, isChosen, begin, span, onChoose }: RowProps) {
  const { url, type, size, isCached, start, duration, state } = request;
  // A request can arrive and still be bad: an answer of 404 counts, one of 304 doesn't.
  const isBad = state === 'failed' || request.status >= 400;
  return (
    <button
      type="button"
      className={`inspect-request ${isBad ? 'bad' : ''}`}
      aria-pressed={isChosen}
      onClick={onChoose}
    >
      <span className="cut" data-tip={url}>
        {fileOf(url)}
      </span>
      <span className="cut">{statusOf(request)}</span>
      <span className="cut">{type}</span>
      <span>{isCached ? 'cache' : bytes(size)}</span>
      <span>{state === 'running' ? '…' : time(duration)}</span>
      <span className="inspect-bar">
        <i
          style={{
            marginLeft: `${((start - begin) / span) * 100}%`,
            width: `${state === 'running' ? 100 : (duration / span) * 100}%`,
          }}
        />
      </span>
    </button>
  );
}

/**
 * Some parts are there only for some requests: the timing needs phases, and a finished request
 * without answer headers gets a hint to reload instead.
 */
function Detail({ request, onClose }: { request: NetworkEntry; onClose(): void }) {
  const { url, method, phases, requestHeaders, responseHeaders, mimeType, state, error } = request;
  return (
    <div className="inspect-detail scrolls" data-id="inspect-request">
      <IconButton label="Close details" className="panel-corner" onClick={onClose}>
        <X />
      </IconButton>
      <p className="inspect-address">
        {method} {url}
      </p>
      <p>
        {statusOf(request)} {request.statusText} {mimeType}
      </p>
      {error ? <p className="bad">{error}</p> : null}
      {phases ? (
        <Pairs
          title="Timing"
          pairs={(Object.keys(PHASES) as (keyof Phases)[]).map((phase) => [PHASES[phase], time(phases[phase])])}
        />
      ) : null}
      {state === 'done' && Object.keys(responseHeaders).length === 0 ? (
        <p className="node-quiet">It was loaded before the inspector was open. Reload the page to see more.</p>
      ) : null}
      <Pairs title="Answer" pairs={Object.entries(responseHeaders)} />
      <Pairs title="Request" pairs={Object.entries(requestHeaders)} />
    </div>
  );
}

/**
 * Draws nothing for an empty list, so callers needn't check for headers first. The names serve as
 * keys and have to differ within one list.
 */
export function Pairs({ title, pairs }: { title: string; pairs: [name: string, value: string][] }) {
  if (pairs.length === 0) return null;
  return (
    <section>
      <h3>{title}</h3>
      <dl>
        {pairs.map(([name, value]) => (
          <div key={name}>
            <dt>{name}</dt>
            <dd>{value}</dd>
          </div>
        ))}
      </dl>
    </section>
  );
}

/**
 * Failure is tested first, so the error is shown even if there is a status. The prefix is cut off,
 * which leaves for example CONNECTION_REFUSED, and an empty error becomes Failed. A status of 0
 * gives a dash once the request is done and dots until then.
 */
const statusOf = ({ status, state, error }: NetworkEntry): string =>
  state === 'failed'
    ? error.replace('net::ERR_', '') || 'Failed'
    : status
      ? String(status)
      : state === 'done'
        ? '—'
        : '…';

/**
 * Counts in thousands and not in 1024s: 999 gives 999 B, 1500 gives 1.5 kB and 2500000 gives 2.5
 * MB.
 */
const bytes = (count: number): string =>
  count < 1000 ? `${count} B` : count < 1e6 ? `${(count / 1000).toFixed(1)} kB` : `${(count / 1e6).toFixed(1)} MB`;
/**
 * Whole milliseconds below a second, then seconds with two decimals: 250.4 gives 250 ms and 1500
 * gives 1.50 s.
 */
export const time = (ms: number): string => (ms < 1000 ? `${Math.round(ms)} ms` : `${(ms / 1000).toFixed(2)} s`);
