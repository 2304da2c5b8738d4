/** Commands for the page in front. */
import { host } from '#host';
import { BookOpen, Download, Expand, Globe, Languages, MessageSquare, Printer, Search } from 'lucide-react';
import { createChatShare } from '../../shared/chat-share.ts';
import type { ChromeTab } from '../../shared/records.ts';
import { PAGE_TRANSLATION_TARGETS } from '../../shared/translation-rules.ts';
import { dockOf, selectTab } from '../state/app-model.ts';
import { findRef, idInUse, navRef, popupOf, webContentsIdOf } from '../state/refs.ts';
import { tabById } from '../state/store-context.ts';
import { later } from '../ui/later.tsx';
import { activePage, type Command, type CommandContext, say } from '../state/command.ts';

/**
 * Loaded by dynamic import, so this module doesn't pull in the pane's code statically.
 */
const TranslationPane = later(async () => (await import('./translation-pane.tsx')).TranslationPane);

export const viewCommands: Command[] = [
  {
    name: 'reader',
    label: 'Reader mode',
    icon: BookOpen,
    palette: { group: 'View', keywords: 'reading view article readability clean' },
    menu: { in: 'page', at: 10 },
    run: toggleReader,
  },
  {
    name: 'print',
    label: 'Print…',
    icon: Printer,
    palette: { group: 'View', keywords: 'print save as page pdf paper' },
    menu: { in: 'page', at: 30 },
    // Takes an optional tab, so a caller can print one that isn't active. Without it, the active
    // tab is printed. An id of 0 or less means no usable page, and nothing is sent.
    run: ({ state }, tabId) => {
      const webContentsId = idInUse(tabId ?? state.activeTabId);
      if (webContentsId > 0) host.desktop?.tell('print-webview', { webContentsId });
    },
  },
  {
    name: 'download-file',
    label: 'Download file',
    icon: Download,
    palette: { group: 'View', keywords: 'save pdf document picture film sound text' },
    menu: { in: 'page', at: 40, row: () => (isFileOpen() ? {} : null) },
    // Uses the same test as the menu row, so that the palette and the menu agree on when there is
    // a file to download.
    isIdle: () => !isFileOpen(),
    run: ({ state }) => {
      const webContentsId = idInUse(state.activeTabId);
      if (webContentsId > 0) host.desktop?.tell('download-file', { webContentsId });
    },
  },
  {
    name: 'picture-in-picture',
    label: 'Picture in Picture',
    palette: { group: 'View', keywords: 'video media floating pip' },
    run: ({ state }) => host.desktop?.tell('picture-in-picture', { webContentsId: activePage(state) }),
  },
  {
    name: 'translate-page',
    label: 'Translate page',
    icon: Languages,
    menu: {
      in: 'page',
      at: 20,
      row: () => ({ submenu: () => <TranslationPane /> }),
    },
    // The argument is either a language code or the word 'restore', which selects the other
    // action. The commands below for single languages and for restoring all come through here.
    run: ({ state }, target) => {
      const action = target === 'restore' ? 'restore' : 'translate';
      host.desktop?.tell('page-translation', { webContentsId: activePage(state), action, targetLanguage: target });
    },
  },
  ...PAGE_TRANSLATION_TARGETS.map(
    ({ code, label }): Command => ({
      name: `translate-${code.toLowerCase()}`,
      label: `Translate page to ${label}`,
      icon: Globe,
      palette: { group: 'View', keywords: 'language on-device local' },
      // Only the command's name is in lower case. The code is passed on as written: 'pt-BR' would
      // give the name 'translate-pt-br' but still send 'pt-BR'.
      run: ({ run }) => run('translate-page', code),
    }),
  ),
  {
    name: 'translate-restore',
    label: 'Restore original page language',
    palette: { group: 'View', keywords: 'translation undo reset' },
    run: ({ run }) => run('translate-page', 'restore'),
  },
  {
    name: 'fullscreen',
    label: 'Fullscreen',
    icon: Expand,
    palette: { group: 'View', keywords: 'full screen maximize' },
    menu: { in: 'window', at: 40 },
    run: () => host.desktop?.tell('toggle-fullscreen'),
  },
  {
    name: 'find',
    label: 'Find…',
    icon: Search,
    palette: { group: 'View', keywords: 'search in page text words' },
    menu: { in: 'tools', at: 10 },
    // If the find bar is already there, it only gets the keyboard back. Otherwise it is opened,
    // but only with a desktop host.
    run: ({ dispatch }) =>
      findRef.current ? findRef.current.takeKeyboard() : host.desktop && dispatch({ ui: { find: true } }),
  },
];

/** Web pages can only be printed, also as a PDF. */
export const isFileOpen = (): boolean => navRef.current?.isFile() === true;

/** Shares a page with the chat. Also used by the tab and page menus, which know more than the active tab. */
export const shareChat: Command = {
  name: 'share-chat',
  label: 'Discuss this page in Quib Chat…',
  icon: MessageSquare,
  palette: { group: 'Tools', keywords: 'share send link conversation' },
  // The wrapper passes on the context alone. A command's `run` can receive a second argument,
  // which `sharePage` would otherwise take for an excerpt.
  run: (context) => sharePage(context),
};

/** Shares the visible page, which may be a popup. */
export function sharePage(context: CommandContext, excerpt?: string): void {
  const { activeTabId } = context.state;
  const popup = popupOf(activeTabId);
  // A popup lies in front of its tab, so it is checked first. The share then carries the id of the
  // tab but the web contents, title and address of the popup.
  if (popup) return offerShare(context, activeTabId!, popup.id, { title: popup.title, url: popup.url, excerpt });
  const tab = tabById(context.state.tabs, activeTabId);
  if (tab) shareTab(context, tab, excerpt);
}

/**
 * For callers that already have a tab, active or not. It shares the tab's own page and doesn't
 * look for a popup.
 */
export const shareTab = (context: CommandContext, { id, title, url }: ChromeTab, excerpt?: string): void =>
  offerShare(context, id, webContentsIdOf(id), { title, url, excerpt });

function offerShare(
  { dispatch }: CommandContext,
  tabId: string,
  webContentsId: number,
  page: Parameters<typeof createChatShare>[0],
): void {
  // No dialog opens without a desktop host or if no share can be made from the page.
  const share = host.desktop && createChatShare(page);
  if (share) dispatch({ ui: { chatShareDialog: { ...share, tabId, webContentsId } } });
}

async function toggleReader({ state, getState, dispatch }: CommandContext, wanted?: string): Promise<void> {
  // An empty string also falls back to the active tab, which `??` would not do.
  const tabId = wanted || state.activeTabId;
  // Closing comes first because it needs neither the host nor a live page. The find bar closes
  // with the reader.
  if (state.ui.reader?.tabId === tabId) return dispatch({ ui: { reader: null, find: false } });
  if (!tabId) return;
  // Brings the wanted tab to the front before extracting, since the check after the wait drops the
  // result for a tab that isn't active.
  if (tabId !== state.activeTabId) dispatch(selectTab(dockOf(state), tabId));
  // The phone host handles reader mode itself, so the extraction and the reader state below are
  // for the desktop only.
  if (host.phone) return host.phone.tell('reader-toggle');
  const webContentsId = idInUse(tabId);
  if (webContentsId <= 0) return;
  const page = await host.desktop.ask('reader-extract', { webContentsId });
  // Another tab may be active by now.
  if (getState().activeTabId !== tabId) return;
  // Content is the one field that the reader can't do without. The others become empty strings if
  // the article lacks them.
  if (page?.ok && page.content) {
    const { title = '', byline = '', siteName = '', url = '', content, excerpt = '' } = page;
    // Ends a running search in the page before the article replaces it, and the dispatch closes
    // the find bar too.
    navRef.current?.stopFindInPage();
    dispatch({ ui: { reader: { tabId, title, byline, siteName, url, content, excerpt }, find: false } });
  } else {
    say('reader-unavailable', "This page isn't an article", 'Reader mode needs an article-like page.');
  }
}
