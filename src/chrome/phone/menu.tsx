/** The phone's main menu. */
import { host } from '#host';
import {
  BookOpen,
  Check,
  ChevronRight,
  Clock,
  CreditCard,
  Globe,
  type LucideIcon,
  Moon,
  MonitorSmartphone,
  Search,
  Shield,
  User,
} from 'lucide-react';
import { type ReactNode, useState } from 'react';
import { fmtBilling, initials } from '../state/names.ts';
import { searchProviders } from '../state/search-providers.ts';
import { useDispatch, useStore } from '../state/store-context.ts';
import { MobileSheet } from './sheet.tsx';
import { tap } from '../ui/tap.ts';
import { readThemeModeHint, THEME_MODES, type ThemeMode, writeThemeModeHint } from './theme-mode.ts';

type Sendable =
  'open-account' | 'open-billing' | 'reader-toggle' | 'open-sessions' | (typeof THEME_MODES)[number]['command'];

export function MobileMenu() {
  return useStore(({ ui }) => ui.quibMenu) ? <OpenMenu /> : null;
}

function OpenMenu() {
  const { account, menuInfo } = useStore(({ ui }) => ({ account: ui.account, menuInfo: ui.menuInfo }));
  const theme = useStore((state) => state.theme);
  const dispatch = useDispatch();
  const [mode, setMode] = useState(readThemeModeHint);
  const close = () => dispatch({ ui: { quibMenu: false } });
  const send = (command: Sendable) => {
    void host.phone?.tell(command as 'open-account');
    close();
  };

  const engines = searchProviders();
  const engine =
    engines.find(({ queryUrl }) => queryUrl === menuInfo?.searchQueryUrl) ??
    engines.find(({ id }) => id === account?.searchEngineId) ??
    engines[0];
  const shade = theme === 'dark' ? 'Dark' : 'Light';
  const choose = (next: ThemeMode, command: Sendable) => {
    setMode(next);
    writeThemeModeHint(next);
    send(command);
  };
  const isKnown = account !== null && account.loggedIn && !!account.name;
  return (
    <MobileSheet role="menu" label="quibnet" onClose={close}>
      <button type="button" role="menuitem" className="mm-row mm-account" {...tap(() => send('open-account'))}>
        <span className="avatar" aria-hidden>
          {isKnown ? initials(account.name!) : '?'}
        </span>
        <span className="mm-text">
          <b className="cut" dir="auto">
            {isKnown ? account.name : account?.loggedIn === false ? 'Log in' : 'Account'}
          </b>
          <small>{isKnown ? 'quibnet account' : 'quibnet'}</small>
        </span>
        {menuInfo?.version ? <span className="mm-value">v{menuInfo.version}</span> : null}
      </button>
      {account?.loggedIn === false ? null : (
        <Row
          icon={CreditCard}
          label="Billing"
          value={account ? fmtBilling(account) : ''}
          onTap={() => send('open-billing')}
        />
      )}
      <Expandable icon={Search} label="Search" value={engine?.name}>
        {engines.map(({ id, name, queryUrl }) => (
          <Choice
            key={id}
            label={name}
            isOn={id === engine?.id}
            onTap={() => {
              void host.tell('set-search-engine', { id, queryUrl });
              close();
            }}
          />
        ))}
      </Expandable>
      <Expandable icon={Moon} label="Theme" value={mode === 'system' ? `Auto · ${shade}` : shade} id="mobile-theme">
        {THEME_MODES.map(({ id, label, command }) => (
          <Choice
            key={id}
            label={label}
            isOn={id === mode}
            id={`mobile-theme-${id}`}
            onTap={() => choose(id, command)}
          />
        ))}
      </Expandable>
      <Expandable icon={User} label="Profiles & privacy" value="Default" id="mobile-profiles-privacy">
        <p className="mm-note" role="status" data-id="mobile-identity-status">
          <b>Default profile</b>
          <br />
          This device currently uses one browser data store. Accounts and Private windows are not available on mobile
          yet.
        </p>
      </Expandable>
      <Row icon={BookOpen} label="Reader mode" onTap={() => send('reader-toggle')} />
      <Expandable icon={Globe} label="Translate page">
        <p className="mm-note" role="status">
          On-device only. Page translation is not available in this mobile build.
        </p>
      </Expandable>
      <Row
        icon={Clock}
        label="History"
        onTap={() => dispatch({ ui: { quibMenu: false, panel: { kind: 'history', pos: 'right', size: 380 } } })}
      />
      <Row
        icon={Shield}
        label="Ad & tracker protection"
        onTap={() => dispatch({ ui: { quibMenu: false, protection: true } })}
      />
      <Row icon={MonitorSmartphone} label="Other devices" onTap={() => send('open-sessions')} />
    </MobileSheet>
  );
}

type RowProps = { icon: LucideIcon; label: string; value?: string; id?: string };

const Row = ({ icon: Icon, label, value, id, onTap }: RowProps & { onTap(): void }) => (
  <button type="button" role="menuitem" className="mm-row" data-id={id} {...tap(onTap)}>
    <Icon aria-hidden />
    <span className="mm-text">{label}</span>
    {value ? <span className="mm-value cut">{value}</span> : null}
  </button>
);

function Expandable({ icon: Icon, label, value, id, children }: RowProps & { children: ReactNode }) {
  const [open, setOpen] = useState(false);
  return (
    <>
      <button
        type="button"
        role="menuitem"
        className="mm-row"
        aria-expanded={open}
        data-id={id}
        {...tap(() => setOpen(!open))}
      >
        <Icon aria-hidden />
        <span className="mm-text">{label}</span>
        {value ? <span className="mm-value cut">{value}</span> : null}
        <ChevronRight className="mm-chevron" aria-hidden />
      </button>
      {open ? children : null}
    </>
  );
}

const Choice = ({ label, isOn, id, onTap }: { label: string; isOn: boolean; id?: string; onTap(): void }) => (
  <button type="button" role="menuitemradio" aria-checked={isOn} className="mm-row within" data-id={id} {...tap(onTap)}>
    <span className="mm-text">{label}</span>
    {isOn ? <Check className="mm-tick" aria-hidden /> : null}
  </button>
);
