/** What protects the user on a phone, as its app tells. */
import { host } from '#host';
import { Check } from 'lucide-react';
import { useEffect, useState } from 'react';
import type { NativeAdblockStatus } from '../host/phone/native.ts';
import { useDispatch } from '../state/store-context.ts';
import { MobileSheet } from './sheet.tsx';
import '../dialogs/protection.css';

/**
 * Shows a sheet on the state of two lists: one against dangerous sites, one against ads and
 * trackers. The host answers a request for the policy and can also push later ones; both go
 * through the same listener into one state, from which the whole sheet is drawn. Until a policy
 * has come, fixed words and a fixed count fill the gaps. Closing only dispatches to the store, as
 * the sheet doesn't hide itself.
 */
type Policy = { status: { ruleCount: number } | null; mobileAdblock: NativeAdblockStatus | null };
type ListState = NativeAdblockStatus['state'];

/**
 * The state is cast from what the host sends, not checked, so the lookups need a fallback: an
 * unknown state reads as unconfigured for the threat list and as a failed update for the ad list.
 */
const STATES: Record<ListState, string> = {
  unconfigured: 'Built-in list · updates not configured',
  bundled: 'Built-in list active',
  current: 'Current signed list',
  stale: 'Stale · last verified list retained',
  error: 'Update failed · last verified list retained',
};
const isWarning = (state: ListState | undefined) => state === 'stale' || state === 'error';

export function MobileProtection() {
  const dispatch = useDispatch();
  const [policy, setPolicy] = useState<Policy | null>(null);
  useEffect(() => {
    const hear = (next: unknown) => setPolicy(next as Policy);
    // Listens before it asks, so that a policy pushed while the request is under way is heard too.
    // Whichever comes last is shown.
    const stop = host.bridge.onThreatPolicy?.(hear);
    void host.ask('threat-policy').then((next) => hear(next ?? { status: { ruleCount: 0 }, mobileAdblock: null }));
    // React runs this as the cleanup. It is undefined where the bridge has no such call, which
    // React accepts.
    return stop;
  }, []);
  const ads = policy?.mobileAdblock;
  const threat = ads?.threat;
  // The threat list's own count goes first, then that of the general status. A count of 0 is kept,
  // since ?? passes over only null and undefined.
  const count = threat?.ruleCount ?? policy?.status?.ruleCount ?? 3;
  return (
    <MobileSheet label="Ad & tracker protection" onClose={() => dispatch({ ui: { protection: null } })}>
      <div className="protection" data-id="mobile-adblock-status">
        <div className="protection-head">
          <Check size={16} aria-hidden />
          <p>
            <b>Mobile protection is on</b>
            <br />
            Top-level pages and redirects are checked locally.
          </p>
        </div>
        <section>
          <h3>
            Dangerous-site blocking
            <span className={isWarning(threat?.state) ? 'warning' : 'good'}>
              {threat ? (STATES[threat.state] ?? STATES.unconfigured) : 'Active'}
            </span>
          </h3>
          <div>
            {count.toLocaleString()} phishing, malware, and unwanted-software rules
            {threat ? ` · Source: ${threat.source} · Version ${threat.version}` : ''}.
          </div>
        </section>
        <section>
          <h3>
            Ad and tracker filter list
            <span className={markOf(ads?.state)}>{ads ? (STATES[ads.state] ?? STATES.error) : 'Checking…'}</span>
          </h3>
          {ads ? (
            <div>
              Version {ads.version} · {ads.ruleCount.toLocaleString()} rules · Source: {ads.source} · Generated:{' '}
              {ads.generatedAt ? new Date(ads.generatedAt * 1000).toLocaleString() : 'Never'}
            </div>
          ) : null}
        </section>
        <footer>
          Browsing addresses stay on this device. Ad-filter updates use one fixed configured endpoint and contain no
          page URL, referrer, cookie, or browsing history.
        </footer>
      </div>
    </MobileSheet>
  );
}

/**
 * Has a third, neutral case: an unconfigured list, or none heard of yet, gets no class.
 */
function markOf(state: ListState | undefined): string | undefined {
  if (isWarning(state)) return 'warning';
  return state === 'current' || state === 'bundled' ? 'good' : undefined;
}
