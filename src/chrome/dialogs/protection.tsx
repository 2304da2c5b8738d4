/** What protects the user here, and how current it is. */
import { Check, X } from 'lucide-react';
import { type ReactNode, useEffect, useState } from 'react';
import type { PageBlocking } from '../../shared/bridge/adblock.ts';
import type { ThreatReputationStatus } from '../../shared/bridge/threats.ts';
import { ask } from '../host/vantle.ts';
import { brandmarkRef, idInUse } from '../state/refs.ts';
import { useDispatch, useStore } from '../state/store-context.ts';
import { useCommand } from '../state/use-command.ts';
import { IconButton } from '../ui/icon-button.tsx';
import { Popup } from '../ui/popup.tsx';
import { useAdblockStats } from '../ui/use-adblock-stats.ts';
import './protection.css';

const UPDATES: Record<ThreatReputationStatus['state'], [state: string, mark: 'good' | 'warning' | undefined]> = {
  current: ['Current', 'good'],
  stale: ['Stale — last verified list retained', 'warning'],
  unconfigured: ['Not configured', undefined],
  error: ['Update unavailable', undefined],
};
const UNKNOWN = { state: 'error', source: 'built-in', ruleCount: 0, lastSuccessAt: null } as const;

export function Protection() {
  const dispatch = useDispatch();
  const close = () => dispatch({ ui: { protection: null } });
  return (
    <Popup anchorEl={brandmarkRef.current} open onClose={close} width={320} label="Protection">
      <div className="protection" data-id="protection-status">
        <header>
          <strong>Protection</strong>
          <IconButton label="Close" onClick={close}>
            <X />
          </IconButton>
        </header>
        <div className="protection-head">
          <Check size={16} aria-hidden />
          <p>
            <b>Dangerous-site blocking is on</b>
            <br />
            Every top-level page and redirect is checked locally.
          </p>
        </div>
        <Row name="Built-in protection" state="Active" mark="good">
          Deterministic phishing, malware, and unwanted-software rules.
        </Row>
        <Updates />
        <AdBlocking />
        <footer>
          Browsing addresses stay on this device. Vantle downloads a fixed signed list and never sends the page you
          visit to the reputation provider.
        </footer>
      </div>
    </Popup>
  );
}

function Updates() {
  const [status, setStatus] = useState<Pick<ThreatReputationStatus, keyof typeof UNKNOWN> | null>(null);
  useEffect(() => {
    const stop = vantle.onThreatPolicy((policy) => setStatus(policy.status));
    void ask('threat-policy').then((policy) => setStatus(policy?.status ?? UNKNOWN));
    return stop;
  }, []);
  const [state, mark] = status ? UPDATES[status.state] : ['Checking…'];
  return (
    <Row name="Reputation updates" state={state} mark={mark}>
      {status &&
        `${status.ruleCount.toLocaleString()} update rules · Source: ${status.source} · Last verified: ${
          status.lastSuccessAt === null ? 'Never' : new Date(status.lastSuccessAt).toLocaleString()
        }`}
    </Row>
  );
}

/** One switch for everything, the same as in the main menu, and one for the current site. */
function AdBlocking() {
  const isOn = useStore(({ config }) => config.adblock);
  const act = useCommand();
  const [page, setPage] = usePageBlocking();
  const stats = useAdblockStats();
  const blocked = stats?.blocked ?? 0;
  return (
    <Row
      name="Ad and tracker blocking"
      state={
        <input type="checkbox" aria-label="Block ads and trackers" checked={isOn} onChange={() => act('adblock')} />
      }
    >
      {isOn
        ? `${blocked.toLocaleString()} blocked since the browser started.`
        : 'Pages load everything, ads and trackers included.'}
      {isOn && page?.site ? (
        <label>
          <span>
            On {page.site}
            {page.on ? ` · ${page.blocked.toLocaleString()} on this page` : ' · nothing is blocked'}
          </span>
          <input
            type="checkbox"
            checked={page.on}
            onChange={() => {
              const { webContentsId, on } = page;
              void ask('adblock-site', { webContentsId, on: !on }).then(setPage);
            }}
          />
        </label>
      ) : null}
    </Row>
  );
}

/** What was blocked in the active tab's page. */
function usePageBlocking() {
  const webContentsId = idInUse(useStore((state) => state.activeTabId));
  const [page, setPage] = useState<PageBlocking | null>(null);
  useEffect(() => {
    const stop = vantle.onAdblockPage((next) => {
      if (next.webContentsId === webContentsId) setPage(next);
    });
    void ask('adblock-page', { webContentsId }).then(setPage);
    return stop;
  }, [webContentsId]);
  return [page, setPage] as const;
}

type RowProps = { name: string; state: ReactNode; mark?: 'good' | 'warning' | undefined; children: ReactNode };

const Row = ({ name, state, mark, children }: RowProps) => (
  <section>
    <h3>
      {name}
      <span className={mark}>{state}</span>
    </h3>
    {children ? <div>{children}</div> : null}
  </section>
);
