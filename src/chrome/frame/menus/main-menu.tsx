import { useEffect, useRef, useState } from 'react';
import type { AdblockStats, ChromeConfig, MenuInfo } from '../../../shared/records.ts';
import { tell } from '../../bridge/vantle.ts';
import { useCommand } from '../../state/commands.ts';
import { IS_MOBILE } from '../../state/platform.ts';
import { brandmarkRef } from '../../state/refs.ts';
import { useDispatch, useGetState, useStore } from '../../state/store-context.ts';
import { Menu } from '../../ui/overlay/index.ts';
import { ask } from '../../ui/shell.ts';
import { searchProviders } from '../palette/search-providers.ts';
import { mainMenuItems } from './main-menu-items.tsx';
import { sayMissing } from './missing.ts';

/** The browser's own application menu. It opens at once with what is known and fills in the rest. */
export function QuibMenu() {
  return IS_MOBILE ? null : <DesktopQuibMenu />;
}

function DesktopQuibMenu() {
  const open = useStore((state) => state.ui.quibMenu);
  const state = useStore(({ activeTabId, config, themeSource, update, profile, privateWindow, ui }) => ({
    activeTabId,
    config,
    themeSource,
    update,
    profile,
    privateWindow,
    account: ui.account,
    searchQueryUrl: ui.searchQueryUrl,
  }));
  const dispatch = useDispatch();
  const [info, setInfo] = useState<MenuInfo | null>(null);
  const [adblock, setAdblock] = useState<AdblockStats | null>(null);
  const pick = usePick(info, setInfo);
  const lastPick = useRef<string | null>(null);
  const warm = useWarm();

  useEffect(() => {
    if (!open) return;
    void ask('menu-info').then((answer) => {
      if (answer) setInfo(answer);
    });
    void ask('adblock-stats').then(setAdblock);
  }, [open]);

  const stepZoom = (dir: 1 | -1) =>
    void ask('zoom-step', { dir }).then((answer) => {
      if (answer) setInfo((now) => now && { ...now, zoomPct: answer.zoomPct });
    });
  const items =
    open || warm
      ? sayMissing(mainMenuItems({ ...state, info, adblock, stepZoom, setTheme: (theme) => tell('set-theme', theme) }))
      : [];
  return (
    <Menu
      open={open}
      warm={warm}
      anchor={{ kind: 'element', ref: brandmarkRef }}
      width={272}
      side="bottom"
      align="start"
      label="Main menu"
      items={items}
      data-id="quib-menu"
      onPick={(id) => {
        lastPick.current = id;
        pick(id);
      }}
      onDismiss={(reason) => {
        const picked = lastPick.current;
        lastPick.current = null;
        if (reason !== 'select' || !picked || !staysOpen(picked)) dispatch({ ui: { quibMenu: false } });
      }}
    />
  );
}

/** True once the window has had time for what matters more at its start. */
function useWarm(): boolean {
  const [warm, setWarm] = useState(false);
  useEffect(() => {
    let idle = 0;
    const timer = setTimeout(() => {
      idle = requestIdleCallback(() => setWarm(true));
    }, 3000);
    return () => {
      clearTimeout(timer);
      cancelIdleCallback(idle);
    };
  }, []);
  return warm;
}

const staysOpen = (id: string) =>
  id === 'adblock' || ['sidebar:', 'engine:', 'toast:'].some((prefix) => id.startsWith(prefix));

const COMMANDS: Record<string, string> = {
  'import-bookmarks': 'import-bookmarks',
  reader: 'reader',
  protection: 'toggle-protection',
  inspector: 'toggle-inspector',
  'task-manager': 'toggle-task-manager',
  downloads: 'toggle-downloads',
  history: 'toggle-history',
  passwords: 'toggle-passwords',
  feedback: 'open-feedback',
};

function usePick(info: MenuInfo | null, setInfo: (info: MenuInfo | null) => void): (id: string) => void {
  const dispatch = useDispatch();
  const getState = useGetState();
  const run = useCommand();
  return (id) => {
    const { config, activeTabId } = getState();
    const [kind = '', option = ''] = id.split(/:(.*)/s);
    const picks: Record<string, () => void> = {
      engine: () => {
        const queryUrl = searchProviders().find((provider) => provider.id === option)?.queryUrl;
        if (!queryUrl) return;
        tell('set-search-engine', { queryUrl });
        if (info) setInfo({ ...info, searchQueryUrl: queryUrl });
        dispatch({ ui: { searchQueryUrl: queryUrl } });
      },
      sidebar: () => {
        const changes: Record<string, Partial<ChromeConfig>> = {
          left: { side: 'left', mode: 'full' },
          right: { side: 'right', mode: 'full' },
          top: { mode: 'top' },
          autohide: { autohide: !config.autohide },
          min: { mode: config.mode === 'min' ? 'full' : 'min' },
          metrics: { metrics: !config.metrics },
        };
        if (changes[option]) tell('set-chrome-config', changes[option]);
      },
      sync: () =>
        tell(
          option === 'set'
            ? 'sync-set-passphrase'
            : option === 'recover'
              ? 'sync-recover-passphrase'
              : 'sync-destroy-key',
        ),
      toast: () => tell('demo-toast', { kind: option }),
      translate: () => run('translate-page', option),
      'new-window': () => tell('open-new-window'),
      account: () => dispatch({ ui: { dialog: 'settings' } }),
      update: () => {
        vantle.installUpdate().catch(() => {});
      },
      'check-updates': () => tell('check-for-updates'),
      billing: () => dispatch({ ui: { dialog: 'billing' } }),
      fullscreen: () => tell('toggle-fullscreen'),
      adblock: () => {
        dispatch({ config: { ...config, adblock: !config.adblock } });
        tell('set-chrome-config', { adblock: !config.adblock });
      },
      media: () => dispatch({ ui: { dialog: 'media' } }),
      extensions: () => dispatch({ ui: { extensions: true } }),
      'default-browser': () =>
        void ask('make-default-browser').then((answer) => {
          if (answer && info) setInfo({ ...info, isDefaultBrowser: answer.isDefault });
        }),
      'show-tab-window': () => tell('show-tab-in-window', { tabId: activeTabId }),
    };
    if (Object.hasOwn(picks, kind)) picks[kind]?.();
    else if (Object.hasOwn(COMMANDS, id)) run(COMMANDS[id]!);
  };
}
