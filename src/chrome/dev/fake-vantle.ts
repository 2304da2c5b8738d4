import { defaultConfig } from '../../shared/chrome-config.ts';
import type { ToldState } from '../../shared/bridge/shell.ts';
import type { ChromeConfig } from '../../shared/records.ts';
import type { VantleBridge } from '../host/vantle.ts';
import { mkApp, mkTab } from '../state/app-model.ts';

const SITES = [
  'fieldnotes.test/2026/quiet-machines',
  'papers.test/abs/2611.0417',
  'wiki.test/e-ink',
  'news.test/',
  'shop.test/basket',
];
const APPS = ['Home', 'Mail', 'Tables', 'Notes', 'Radio', 'Atlas', 'Drawings'];

const nothing = Promise.resolve(null);

/** Behaves like a main process that has only a dock. Members not listed here do nothing. */
export function fakeVantle(tabCount: number): VantleBridge {
  let tell: (patch: ToldState) => void = () => {};
  let config: ChromeConfig = defaultConfig;
  const answers: Record<string, (args: any) => unknown> = {
    ready: () => tell(sampleState(tabCount)),
    'sites-catalog': () => [],
    'set-session': ({ dockRevision, dockVersion }) => ({ ok: true, dockRevision, dockVersion }),
    'set-chrome-config': (patch) => {
      config = { ...config, ...patch };
      tell({ config });
      return config;
    },
    'toggle-chrome-config': ({ field }) => {
      config = {
        ...config,
        ...(field === 'side'
          ? { side: config.side === 'left' ? 'right' : 'left' }
          : { mode: config.mode === 'full' ? 'min' : 'full' }),
      };
      tell({ config });
    },
    'set-theme': (theme) => tell({ theme: theme === 'dark' ? 'dark' : 'light', themeSource: theme }),
    'read-metrics': () => ({ views: [], app: [] }),
  };
  const own = {
    invoke: async (command: string, args: unknown) => answers[command]?.(args) ?? null,
    subscribe: (listener: (patch: ToldState) => void) => {
      tell = listener;
      return () => {};
    },
  };
  // Calls return a promise of null that also serves as the function to stop listening.
  const silent: unknown = new Proxy(() => {}, {
    get: (_, name) => (name === 'then' ? undefined : silent),
    apply: () => new Proxy(() => {}, { get: (_, name) => Reflect.get(nothing, name).bind(nothing) }),
  });
  return new Proxy(own, { get: (target, name) => Reflect.get(target, name) ?? silent }) as unknown as VantleBridge;
}

function sampleState(tabCount: number): ToldState {
  const apps = APPS.map((title, order) => ({
    ...mkApp(order, title, undefined, `https://${title.toLowerCase()}.quibnet.test/`),
    pinned: true,
    badge: order === 1 ? 12 : undefined,
  }));
  const groups = [
    { id: 'g1', title: 'Research', icon: 'flask', color: '#1971c2', order: 0 },
    { id: 'g2', title: 'Lisbon in May', icon: 'plane', color: '#2f9e44', order: 1 },
  ];
  const tabs = Array.from({ length: tabCount }, (_, index) => ({
    ...mkTab(`https://${SITES[index % SITES.length]}`, null, [null, 'g1', 'g2'][index % 3]),
    title: [
      'Quiet machines: notes from a year without notifications',
      'Low-power displays, a survey',
      'E Ink',
      'Front page',
      'Your basket (2)',
    ][index % 5]!,
    loading: false,
    hibernated: index > 3,
  }));
  return {
    primaryWindow: true,
    privateWindow: false,
    profile: null,
    dockRevision: 1,
    dockVersion: 1,
    theme: 'light',
    themeSource: 'system',
    config: defaultConfig,
    tabs,
    apps,
    groups,
    activeTabId: tabs[0]?.id ?? null,
    activeAppId: null,
    split: null,
    ui: { account: { loggedIn: true, name: 'Ada Quill', creditsUsd: 12.4, billingState: 'ok' } },
  };
}
