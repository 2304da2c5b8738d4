/** The commands of a phone's frame. The app shows the pages and keeps the tabs and apps, so it carries out most of them. */
import { host } from '#host';
import { CHAT_APP_ID } from '../../shared/chrome-config.ts';
import { createChatShare, mobileChatShareUrl } from '../../shared/chat-share.ts';
import { homePage, settings } from '../state/boot-record.ts';
import type { Command } from '../state/command.ts';
import { tabById } from '../state/store-context.ts';
import { navigationCommands } from '../commands/navigation.ts';

export const COMMANDS: Command[] = [
  ...navigationCommands,
  {
    name: 'new-tab',
    label: 'New tab',
    run: (_, url) => host.phone?.tell('navigate', { id: '', url: url || homePage() }),
  },
  { name: 'reopen-closed-tab', label: 'Reopen closed tab', run: (_, id = '') => host.phone?.recentlyClosed.reopen(id) },
  {
    name: 'reader',
    label: 'Reader mode',
    run: ({ state }, tabId) => {
      if (tabId && tabId !== state.activeTabId) host.phone?.tell('select-tab', { id: tabId });
      host.phone?.tell('reader-toggle');
    },
  },
  {
    name: 'share-chat',
    label: 'Discuss in Quib Chat…',
    run: ({ state }, tabId) => {
      const tab = tabById(state.tabs, tabId ?? state.activeTabId);
      const share = tab && createChatShare({ title: tab.title, url: tab.url });
      if (share) host.phone?.tell('share-chat', { target: mobileChatShareUrl(share, settings().chatUrl) });
    },
  },
  {
    name: 'toggle-chat',
    label: 'Quib Chat',
    run: ({ state: { apps } }) => {
      if (apps.some(({ id }) => id === CHAT_APP_ID)) host.phone?.tell('open-app', { appId: CHAT_APP_ID });
      else host.phone?.tell('new-tab', { url: settings().chatUrl });
    },
  },
  {
    name: 'open-feedback',
    label: 'Send feedback',
    run: async ({ dispatch }) => {
      await host.ask('feedback-precapture');
      dispatch({ ui: { dialog: 'feedback' } });
    },
  },
];

const byName = new Map(COMMANDS.map((command) => [command.name, command]));
export const commandNamed = (name: string): Command | undefined => byName.get(name);
