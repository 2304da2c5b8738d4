import type { TimedKey } from '../../shared/page-key.ts';

/** What components publish for others without a render: the active tab's page and menu anchors. */
export type FindOptions = { forward: boolean; findNext: boolean };

/** Controls the active tab's page, or the popup in use over it; does nothing if there is none. */
export type ContentNav = {
  /**
   * Focuses the active page, immediately or once it has something to show, unless the frame uses the keys by then. `since` is when the
   * frame was done with them.
   */
  takeKeyboard(since: number): void;
  /** Whether a card in place of the tab's page may take the keyboard: the tab is active, and nobody is typing elsewhere. */
  givesKeyboard(tabId: string): boolean;
  /** What the user typed after `since` is meant for another part of the frame, wherever it is received. */
  sendKeys(since: number): void;
  /** Whether an element belongs to a page that must not get the keys: another tab's page, or one under its article in the reader. */
  isElsewhere(element: Element): boolean;
  /** Notes that the user has clicked or typed in the active page. The page's own report may arrive later. */
  noteTouched(): void;
  /**
   * For a key that nothing in the frame has used: "taken" by the active page, or too "early" for it. Null stands for a key that can't be
   * passed on, such as Ctrl alone.
   */
  takeKey(typed: TimedKey | null): 'taken' | 'early' | null;
  /** Keeps a key that was passed on to a page and came back because a field or another page has focus by now. */
  takeReturned(key: TimedKey): boolean;
  /**
   * Gives the active page a key that another page kept for the frame. False if the active page has no document yet that could take the key.
   */
  takeBack(key: TimedKey): boolean;
  loadURL(url: string): void;
  /** Opens an address in a tab, even if the tab's page is still being created. */
  loadInTab(tabId: string, url: string): void;
  back(): void;
  /** Takes the tab away from the warning about a known threat. */
  toSafety(tabId: string): void;
  forward(): void;
  reload(options?: { ignoreCache?: boolean }): void;
  stop(): void;
  /** Closes the focused popup. False if there is none. */
  closePopup(): boolean;
  /**
   * Whether the tabs may close, possibly after asking the user. Null immediately if none of their pages can have anything to lose. `asking`
   * is called when the question appears.
   */
  mayClose(tabIds: string[], asking?: () => void): Promise<boolean> | null;
  /** Asks whether the tabs may go to sleep. Returns those that stay awake. */
  keepAwake(tabIds: string[]): Promise<string[]> | null;
  /** Whether the user has typed text in the tab's page in this window. */
  isWritten(tabId: string): boolean;
  /** Whether something would be lost if the tab went to this address. Null immediately if its page has nothing to lose. */
  wouldMiss(tabId: string, url: string): Promise<boolean> | null;
  /** Whether the user is in a call or recording in the tab's page in this window. */
  isInCall(tabId: string): boolean;
  /** These tabs are about to close but may be restored: until `endClosed`, their pages stay alive, out of sight. */
  keepClosed(tabIds: string[]): void;
  endClosed(tabIds: string[]): void;
  /** Of these closed tabs, those whose pages still have something to lose. */
  closedWithWork(tabIds: string[]): Promise<string[]>;
  edit(operation: 'cut' | 'copy' | 'paste'): void;
  copyImageAt(x: number, y: number): void;
  replaceMisspelling(word: string): void;
  /** Whether a file of its own, such as a picture, is open in place of a page. */
  isFile(): boolean;
  downloadURL(url: string): void;
  findInPage(text: string, options: FindOptions): void;
  stopFindInPage(): void;
};

/** `webContentsId` is the main process's ID for a tab's page; -1 while it has none. */
export type ContentId = { tabId: string; webContentsId: number; live: boolean };

/** Empty on phones, whose host shows the pages itself. */
export const navRef: { current: ContentNav | null } = { current: null };
export const contentIdsRef: { current: () => ContentId[] } = { current: () => [] };
/** The ID of one tab's page, without going through all tabs. */
export const pageIdRef: { current: (tabId: string) => number } = { current: () => -1 };

/** The popup over a tab's page that has focus, or had it before the frame. Null if the tab's own page has or had it. */
export type PopupInUse = {
  readonly id: number;
  readonly url: string;
  readonly title: string;
  canGoBack: boolean;
  canGoForward: boolean;
};
export const popupRef: { current: (tabId: string) => PopupInUse | null } = { current: () => null };

/** The reader, while it covers the active page and gets the keys in its place. */
export type PageCover = {
  element: HTMLElement;
  takeKeyboard(): void;
  find(text: string, options: FindOptions): void;
  stopFind(): void;
};
export const coverRef: { current: PageCover | null } = { current: null };

/** The find bar's field, while the user is searching. */
export type FindField = {
  takeKeyboard(): void;
};
export const findRef: { current: FindField | null } = { current: null };

/** The tab that another program has opened last. */
export const arrivedRef: { current: string | null } = { current: null };

export const brandmarkRef: { current: HTMLElement | null } = { current: null };
export const favoriteButtonRef: { current: HTMLElement | null } = { current: null };
export const gridElRef: { current: HTMLElement | null } = { current: null };

export function tabIdForWebContents(ids: ContentId[], webContentsId: number): string | null {
  if (webContentsId <= 0) return null;
  return ids.find((entry) => entry.live && entry.webContentsId === webContentsId)?.tabId ?? null;
}

/** The ID of a tab's page, or -1. */
export const webContentsIdOf = (tabId: string | null): number => (tabId === null ? -1 : pageIdRef.current(tabId));

export const popupOf = (tabId: string | null): PopupInUse | null => (tabId === null ? null : popupRef.current(tabId));
/** The ID of the page that "this page" refers to. */
export const idInUse = (tabId: string | null): number => popupOf(tabId)?.id ?? webContentsIdOf(tabId);
