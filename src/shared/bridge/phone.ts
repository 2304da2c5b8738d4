/** What the phone's app carries out for its own frame. On the desktop the chrome page does these things itself. */
import type { CatalogSite } from '../records.ts';
import { everyWindow, request, unanswered } from './declared.ts';

const phone = { from: everyWindow, absent: null } as const;

export const phoneBridge = {
  commands: {
    'new-tab': request<(tab: { url: string }) => null>(phone),
    'select-tab': request<(tab: { id: string }) => null>(phone),
    'close-tab': request<(tab: { id: string }) => null>(phone),
    'open-app': request<(app: { appId: string }) => null>(phone),
    navigate: request<(to: { id: string; url: string }) => null>(phone),
    'reorder-apps': request<(order: { ids: string[] }) => null>(phone),
    'reorder-tabs': request<(order: { ids: string[] }) => null>(phone),
    'move-tab': request<(to: { tabId: string; appId: string }) => null>(phone),
    'rename-app': unanswered(everyWindow),
    pin: request<(app: { appId: string }) => null>(phone),
    'guest-navigate': unanswered(everyWindow),
    'guest-reload': unanswered(everyWindow),
    'guest-back': unanswered(everyWindow),
    'guest-forward': unanswered(everyWindow),
    'guest-snapshot': unanswered(everyWindow),
    'share-chat': request<(share: { target: string }) => null>(phone),
    'add-site': unanswered(everyWindow),
    'reader-toggle': unanswered(everyWindow),
    'toggle-theme': unanswered(everyWindow),
    'theme-system': unanswered(everyWindow),
    'theme-light': unanswered(everyWindow),
    'theme-dark': unanswered(everyWindow),
    'close-drawer': unanswered(everyWindow),
    'create-site': request<(site: { name: string; icon: string }) => null>(phone),
    'add-catalog-site': request<(site: CatalogSite) => null>(phone),
    'open-sessions': unanswered(everyWindow),
    'create-group': request<(group: { title: string; icon?: string; color?: string; tabId?: string }) => null>(phone),
    'open-chat-conversation': request<(chat: { conversationId?: string }) => null>(phone),
    'chat-action': request<(action: { type: string; conversationId: string }) => null>(phone),
    'set-group-chat-association':
      request<(link: { groupId: string; conversationId: string; title: string }) => null>(phone),
    'show-shell': unanswered(everyWindow),
    'show-content': unanswered(everyWindow),
    'mobile-bookmark-add': request<(page: { url: string; title: string }) => null>(phone),
    'mobile-bookmark-remove': request<(page: { url: string }) => null>(phone),
    'mobile-history-remove': request<(entry: { id: string }) => null>(phone),
    'mobile-history-clear': unanswered(everyWindow),
    'mobile-recently-closed-reopen': request<(entry: { id: string }) => null>(phone),
    'mobile-recently-closed-remove': request<(entry: { id: string }) => null>(phone),
    'mobile-recently-closed-clear': unanswered(everyWindow),
    'nav-back': request<(tab: { id: string }) => null>(phone),
    'nav-forward': request<(tab: { id: string }) => null>(phone),
    'nav-reload': unanswered(everyWindow),
  },
};
