import { Globe, Trash2 } from 'lucide-react';
import { useCallback, useEffect, useState } from 'react';
import type { SitePerms, SitePermState } from '../../shared/records.ts';
import { shortenSite } from '../../shared/web-address.ts';
import { ask } from '../host/vantle.ts';
import { popupOf } from '../state/refs.ts';
import { tabById, useDispatch, useStore } from '../state/store-context.ts';
import { IconButton } from '../ui/icon-button.tsx';
import { useSiteName } from '../ui/site-address.tsx';
import { Dialog } from '../ui/overlay/index.ts';
import './dialogs.css';

const LABELS: Record<string, string> = {
  media: 'Camera & microphone',
  geolocation: 'Location',
  notifications: 'Notifications',
  midi: 'MIDI devices',
  pointerLock: 'Pointer lock',
  'display-capture': 'Screen sharing',
  'clipboard-read': 'Clipboard access',
  'local-network': 'This computer & network',
  popups: 'Popups and new windows',
  'automatic-downloads': 'Automatic downloads',
};
/** Longer site names are cut off to fit. */
const LONGEST_NAME = 32;
const STATES: Record<SitePermState, string> = { allow: 'Allow', ask: 'Ask', block: 'Block' };

export function SitePermissions() {
  const dispatch = useDispatch();
  const url = useStore(({ tabs, activeTabId }) => (popupOf(activeTabId) ?? tabById(tabs, activeTabId))?.url ?? '');
  const [all, setAll] = useState(false);
  const [sites, setSites] = useState<SitePerms[] | null>(null);
  const [site, setSite] = useState<SitePerms | null>(null);
  const load = useCallback(async () => {
    const [list, own] = await Promise.all([
      ask('site-permissions-list'),
      url ? ask('site-permissions-get', { origin: url }) : null,
    ]);
    setSites(list?.sites ?? []);
    setSite(own?.site ?? null);
  }, [url]);
  useEffect(() => {
    void load();
  }, [load]);
  const reset = (site: { origin?: string }) => void ask('site-permissions-reset', site).then(load);

  const block = (entry: SitePerms) => (
    <SiteBlock
      key={entry.origin}
      site={entry}
      onReset={() => reset({ origin: entry.origin })}
      onClear={() => dispatch({ ui: { clearData: { host: hostWithPort(entry.origin) } } })}
      onSet={(permission, state) =>
        void ask('site-permissions-set', { origin: entry.origin, permission, state }).then(load)
      }
    />
  );
  const count = sites?.length ?? 0;
  return (
    <Dialog
      title={all ? 'All site permissions' : 'Site permissions'}
      width={400}
      onClose={() => dispatch({ ui: { sitePerms: null } })}
      data-id="site-permissions"
    >
      <div className="form">
        {sites === null ? (
          <p className="form-note">Loading…</p>
        ) : all ? (
          sites.length > 0 ? (
            sites.map(block)
          ) : (
            <Nothing
              title="No site permissions yet."
              text="When you allow or block a site's camera, location, notifications, and the like, it's remembered here."
            />
          )
        ) : site ? (
          block(site)
        ) : (
          <Nothing title="No site open." text="Open a website tab to see and change what it's allowed to do." />
        )}
        <div className="form-actions spread">
          <button type="button" className="button" onClick={() => setAll(!all)}>
            {all ? '← This site' : `All sites${count ? ` (${count})` : ''}…`}
          </button>
          {all && count > 0 ? (
            <button type="button" className="button danger" onClick={() => reset({})}>
              Reset all sites
            </button>
          ) : null}
        </div>
      </div>
    </Dialog>
  );
}

type SiteBlockProps = {
  site: SitePerms;
  onReset(): void;
  onClear(): void;
  onSet(permission: string, state: SitePermState): void;
};

function SiteBlock({ site, onReset, onClear, onSet }: SiteBlockProps) {
  const name = useSiteName(site.origin);
  return (
    <section className="site-block">
      <header>
        <strong className="cut" data-tip={site.origin}>
          {name ? shortenSite(name, LONGEST_NAME) : site.origin}
        </strong>
        <IconButton label="Clear this site's data" onClick={onClear}>
          <Trash2 />
        </IconButton>
        <button type="button" className="button" onClick={onReset}>
          Reset
        </button>
      </header>
      {site.perms.map(({ perm, state }) => (
        <div key={perm} className="site-permission">
          <span className="cut">{LABELS[perm] ?? perm}</span>
          <fieldset className="seg" aria-label={LABELS[perm] ?? perm}>
            {Object.entries(STATES).map(([value, label]) => (
              <button
                key={value}
                type="button"
                aria-pressed={value === state}
                onClick={() => onSet(perm, value as SitePermState)}
              >
                {label}
              </button>
            ))}
          </fieldset>
        </div>
      ))}
    </section>
  );
}

const Nothing = ({ title, text }: { title: string; text: string }) => (
  <div className="nothing">
    <Globe size={22} aria-hidden />
    <strong>{title}</strong>
    <p>{text}</p>
  </div>
);

const hostWithPort = (origin: string) => URL.parse(origin)?.host || origin;
