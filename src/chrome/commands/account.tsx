/** Who uses the browser, what they pay, and how it is set up. */
import { host } from '#host';
import { ArrowUp, CreditCard, Globe, RefreshCw, Search, Settings, User } from 'lucide-react';
import { fmtBilling, initials } from '../state/names.ts';
import { chooseSearchEngine, searchProviders } from '../state/search-providers.ts';
import { later } from '../ui/later.tsx';
import type { MenuRow } from '../state/menu-items.ts';
import { type Command, type CommandContext, type MenuView, say, showInMenu } from '../state/command.ts';

const AccountsPane = later(async () => (await import('./panes.tsx')).AccountsPane);

const openSettings = ({ dispatch }: CommandContext) => dispatch({ ui: { dialog: 'settings' } });

export const accountCommands: Command[] = [
  {
    name: 'open-settings',
    label: 'Settings',
    icon: Settings,
    palette: {
      group: 'Account',
      keywords: 'account preferences options configuration search engine theme ads ad blocker adblock',
    },
    menu: { in: 'account', at: 60 },
    run: openSettings,
  },
  {
    name: 'account',
    label: 'Account',
    menu: { in: 'account', at: 10, row: nameRow },
    run: openSettings,
  },
  {
    name: 'check-updates',
    label: 'Check for updates',
    icon: RefreshCw,
    palette: { group: 'Account', keywords: 'update version about upgrade' },
    menu: { in: 'account', at: 20, row: (view) => (updateRow(view) ? null : {}) },
    run: () => host.desktop?.tell('check-for-updates'),
  },
  {
    name: 'update',
    label: 'Update',
    menu: { in: 'account', at: 21, row: updateRow },
    run: () => host.desktop?.bridge.installUpdate().catch(() => {}),
  },
  {
    name: 'billing',
    label: 'Billing',
    icon: CreditCard,
    menu: { in: 'account', at: 30, row: billingRow },
    run: ({ dispatch }) => dispatch({ ui: { dialog: 'billing' } }),
  },
  {
    name: 'search-engine',
    label: 'Search',
    icon: Search,
    menu: { in: 'account', at: 40, row: (view) => ({ submenu: engineRows(view) }) },
  },
  {
    name: 'log-in',
    label: 'Log in',
    icon: User,
    menu: { in: 'account', at: 50, row: logInRow },
    run: openSettings,
  },
  {
    name: 'accounts',
    label: 'Accounts',
    icon: User,
    palette: { group: 'Account', keywords: 'switch add person profile user sign log in out' },
    menu: {
      in: 'window',
      at: 10,
      row: ({ profile }) => ({
        ...(profile?.name && { label: `Account: ${profile.name}` }),
        submenu: () => <AccountsPane />,
      }),
    },
    run: showInMenu('accounts'),
  },
  {
    name: 'default-browser',
    label: 'Make default browser',
    icon: Globe,
    palette: { group: 'Account', keywords: 'standard links set as' },
    menu: { in: 'services', at: 70, row: defaultBrowserRow },
    run: showInMenu('default-browser'),
  },
];

const accountOf = ({ info, account }: MenuView) => info?.account ?? account;
const nameOf = (view: MenuView) => {
  const account = accountOf(view);
  return account?.loggedIn ? account.name : undefined;
};

function nameRow(view: MenuView): Partial<MenuRow> | null {
  const name = nameOf(view);
  return name
    ? { icon: <span className="avatar round">{initials(name)}</span>, label: name, description: 'quibnet account' }
    : null;
}

function logInRow(view: MenuView): Partial<MenuRow> | null {
  if (nameOf(view)) return null;
  return { label: accountOf(view)?.loggedIn === false ? 'Log in' : 'Account' };
}

function updateRow({ update: { status, version, percent = 0 } }: MenuView): Partial<MenuRow> | null {
  const busy = { icon: <RefreshCw />, disabled: true };
  switch (status) {
    case 'downloaded':
      return { icon: <ArrowUp />, label: 'Restart to update', value: `v${version}`, accent: true };
    case 'downloading':
      return { ...busy, label: 'Downloading update…', value: `${Math.round(percent)}%` };
    case 'available':
      return { ...busy, label: 'Downloading update…', value: `v${version}` };
    case 'checking':
      return { ...busy, label: 'Checking for updates…' };
    default:
      return null;
  }
}

function billingRow(view: MenuView): Partial<MenuRow> | null {
  const account = accountOf(view);
  if (account?.loggedIn === false) return null;
  return { value: account ? fmtBilling(account) : undefined };
}

function engineRows({ info, searchQueryUrl, changeInfo }: MenuView): MenuRow[] {
  const providers = searchProviders();
  const wanted = info?.searchQueryUrl || searchQueryUrl;
  const current = providers.find(({ queryUrl }) => queryUrl === wanted) ?? providers[0];
  return providers.map((provider) => ({
    id: `engine:${provider.id}`,
    label: provider.name,
    checked: provider === current,
    stays: true,
    run: ({ dispatch }) => {
      const { queryUrl } = provider;
      changeInfo({ searchQueryUrl: queryUrl });
      chooseSearchEngine(dispatch, queryUrl);
    },
  }));
}

function defaultBrowserRow({ info, changeInfo }: MenuView): Partial<MenuRow> {
  if (info?.isDefaultBrowser === true) return { label: 'Default browser', checked: true, disabled: true };
  return {
    stays: true, // keeps the menu open to show the new check mark
    run: () =>
      void host.desktop?.ask('make-default-browser').then((answer) => {
        if (answer) changeInfo({ isDefaultBrowser: answer.isDefault });
        if (!answer?.isDefault)
          say(
            'default-browser',
            'Your desktop did not accept the change',
            'Choose this browser in the desktop’s settings instead.',
          );
      }),
  };
}
