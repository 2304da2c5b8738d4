import { host } from '#host';
import { appHomeUrl } from '../state/app-model.ts';
import { homePage } from '../state/boot-record.ts';
import { navRef, popupOf } from '../state/refs.ts';
import { activeTab, type Command } from '../state/command.ts';

/** On phones, the host shows the pages, so navigation goes through it. */
export const navigationCommands: Command[] = [
  {
    name: 'reload',
    label: 'Reload',
    palette: { group: 'Navigation', keywords: 'refresh' },
    run: () => (navRef.current ? navRef.current.reload() : host.phone?.tell('nav-reload')),
  },
  { name: 'hard-reload', label: 'Hard reload', run: () => navRef.current?.reload({ ignoreCache: true }) },
  {
    name: 'back',
    label: 'Back',
    palette: { group: 'Navigation' },
    isIdle: (state) => !popupOf(state.activeTabId) && !activeTab(state)?.canGoBack, // from its first page, a popup closes
    run: ({ state }) =>
      navRef.current ? navRef.current.back() : host.phone?.tell('nav-back', { id: state.activeTabId ?? '' }),
  },
  {
    name: 'forward',
    label: 'Forward',
    palette: { group: 'Navigation' },
    isIdle: (state) => !(popupOf(state.activeTabId) ?? activeTab(state))?.canGoForward,
    run: ({ state }) =>
      navRef.current ? navRef.current.forward() : host.phone?.tell('nav-forward', { id: state.activeTabId ?? '' }),
  },
  {
    name: 'go-home',
    label: 'Go home',
    palette: { group: 'Navigation', keywords: 'homepage start page url app landing' },
    run: ({ state }) => {
      const app = state.apps.find(({ id }) => id === activeTab(state)?.app);
      const url = (app && appHomeUrl(app)) ?? homePage();
      if (navRef.current) navRef.current.loadURL(url);
      else host.phone?.tell('navigate', { id: state.activeTabId ?? '', url });
    },
  },
  { name: 'stop', label: 'Stop', run: ({ state }) => activeTab(state)?.loading && navRef.current?.stop() },
  { name: 'command-palette', label: 'Commands', run: ({ dispatch }) => dispatch({ ui: { cmdk: true } }) },
  { name: 'focus-omni', label: 'Address', run: ({ dispatch }) => dispatch({ ui: { cmdk: true } }) },
];
