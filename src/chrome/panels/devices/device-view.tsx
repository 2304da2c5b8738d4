/*
 * Shows the open tabs of one device and, unless that device is this one, offers to send it the
 * current tab or shut down its live pages. The tabs and any loading error come from useDeviceTabs,
 * and LongList turns each tab into a TabRow. Actions sends its requests with ask, because it has
 * to wait for the answer and put it into words, whereas a row opens its page here with tell and
 * shows no result. A confirmed shutdown closes the view and then notifies the caller.
 */
import { ChevronLeft } from 'lucide-react';
import { memo, useState } from 'react';
import type { DeviceTab } from '../../../shared/bridge/sync.ts';
import { ask, tell } from '../../host/vantle.ts';
import { shownPage } from '../../state/shown-page.ts';
import { tabById, useStore } from '../../state/store-context.ts';
import { appTile } from '../../ui/app-tile.ts';
import { pageName, prettyUrl } from '../../ui/omni.ts';
import { shownHost } from '../../../shared/shown-host.ts';
import { roveFocus } from '../../ui/rove.ts';
import { TileIcon } from '../../ui/tile-icon.tsx';
import { LongList } from '../../ui/long-list.tsx';
import { useDeviceTabs } from './use-devices.ts';

/** The height of a row, as in the CSS. */
const ROW = 42;

/**
 * onShutDown runs only after the host has confirmed the shutdown, and after onBack.
 */
type DeviceViewProps = { sessionId: string; title: string; isSelf: boolean; onBack(): void; onShutDown(): void };

export function DeviceView({ sessionId, title, isSelf, onBack, onShutDown }: DeviceViewProps) {
  // An error can come together with tabs: when a later request fails, the message stands above the
  // tabs already known. If the very first request fails, tabs is an empty array, and the error
  // takes the place of both other messages.
  const { tabs, error } = useDeviceTabs(sessionId);
  return (
    <div className="panel-page devices" data-id="devices-panel">
      <div className="panel-tools">
        {/* biome-ignore lint/a11y/noAutofocus: the row that had the keyboard has gone */}
        <button type="button" className="button device-back" autoFocus onClick={onBack}>
          <ChevronLeft size={13} aria-hidden />
          Back
        </button>
        <h2 className="cut" dir="auto">
          {title}
        </h2>
      </div>
      {isSelf ? null : (
        <Actions
          sessionId={sessionId}
          onShutDown={() => {
            onBack();
            onShutDown();
          }}
        />
      )}
      {error ? (
        <p className="panel-empty" role="status">
          {error}
        </p>
      ) : !tabs ? (
        <p className="panel-empty">Loading…</p>
      ) : tabs.length === 0 ? (
        <p className="panel-empty">No open tabs.</p>
      ) : null}
      {/* biome-ignore lint/a11y/noStaticElementInteractions: the arrow keys go through the buttons in it */}
      <div onKeyDown={(event) => roveFocus(event, '.button')}>
        <LongList items={tabs ?? []} height={ROW}>
          {(tab) => <TabRow tab={tab} isSelf={isSelf} />}
        </LongList>
      </div>
    </div>
  );
}

function Actions({ sessionId, onShutDown }: { sessionId: string; onShutDown(): void }) {
  const active = useStore((state) => tabById(state.tabs, state.activeTabId));
  const [isBusy, setBusy] = useState(false);
  const [said, setSaid] = useState('');
  // Runs one request and returns whether it succeeded. Both buttons are disabled until the answer
  // is in, so two requests can't overlap. A null answer counts as a failure without a reason.
  const act = async (done: string, work: () => Promise<{ ok: boolean; reason?: string } | null>) => {
    setBusy(true);
    setSaid('');
    const answer = await work();
    setBusy(false);
    setSaid(answer?.ok ? done : reasonOf(answer?.reason));
    return answer?.ok === true;
  };
  const send = () => {
    if (!active?.url) return;
    const { url, title } = shownPage(active); // also for a page that is loading or failed to open
    void act('Sent.', () => ask('sessions-send-tab', { toSessionId: sessionId, url, title }));
  };
  const shutDown = async () => {
    // The text for success is empty because this view closes then. After a failure it stays open
    // and shows the reason.
    if (await act('', () => ask('sessions-shutdown', { sessionId }))) onShutDown();
  };
  return (
    <div className="device-actions">
      <button type="button" className="button" disabled={isBusy || !active?.url} onClick={send}>
        Send current tab to this device
      </button>
      <button type="button" className="button danger" disabled={isBusy} onClick={() => void shutDown()}>
        Shut down live pages
      </button>
      <small role="status">{said}</small>
    </div>
  );
}

const REASONS: Record<string, string> = {
  'rate-limited': 'Too many tries. Wait a minute.',
  'only-here': 'Not sent: this page exists only on this computer.',
  'too-many': 'Not sent: too much is already waiting for that device.',
};
/**
 * A missing reason and one that REASONS doesn't list get the same sentence, so a failure is never
 * silent.
 */
const reasonOf = (reason = ''): string => REASONS[reason] ?? 'Not sent: the service could not be reached.';

const TabRow = memo(function TabRow({ tab: { url, title, favicon }, isSelf }: { tab: DeviceTab; isSelf: boolean }) {
  const name = pageName({ title, url });
  const tile = appTile(url);
  return (
    <div className="panel-row">
      <div className="panel-open" data-tip={url}>
        {/* Other sites need not hear that somebody looks at this list. */}
        <TileIcon icon={tile.brand ? favicon : undefined} tile={tile} letterSize={11} className="small" />
        <span className="panel-text">
          <span className="cut" dir="auto">
            {name}
          </span>
          <small className="cut">{shownHost(URL.parse(url)?.host.replace(/^www\./, '') ?? '') || prettyUrl(url)}</small>
        </span>
      </div>
      {isSelf || !/^https?:/.test(url) ? null : (
        <button
          type="button"
          className="button"
          aria-label={`Open ${name} here`}
          onClick={() => void tell('sessions-open-here', { url })}
        >
          Open here
        </button>
      )}
    </div>
  );
});
