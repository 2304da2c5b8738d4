import type { TimedKey } from '../../shared/page-key.ts';

/** What one component publishes for others without a render: the active tab's page and anchors of menus. */
export type FindOptions = { forward: boolean; findNext: boolean };

/** Drives the page of the active tab, or the popup over it that is in use; does nothing while there is none. */
export type ContentNav = {
  /**
   * Gives the keys to the active page, at once or when the page has something to show, unless the frame uses them by then. `since` is
   * the moment when the frame was done with them.
   */
  takeKeyboard(since: number): void;
  /** What the user has typed after the moment `since` is for another part of the frame, wherever it is heard. */
  sendKeys(since: number): void;
  /**
   * Whether an element belongs to a page that must not get the keys: the page of another tab, or one below its article in the reader.
   */
  isElsewhere(element: Element): boolean;
  /** Notes that the user has clicked or typed in the active page. The page's own news of that may come later. */
  noteTouched(): void;
  /** For a key that nobody in the frame has used: "taken" by the active page, or too "early" for it. */
  takeKey(event: KeyboardEvent): 'taken' | 'early' | null;
  /** Keeps a key that was passed on to a page and has come back, since a field or another page has the keyboard by now. */
  takeReturned(key: TimedKey): boolean;
  /**
   * Hands the active page a key that another page has kept for the frame. False when the active page has no document yet that could
   * take the key.
   */
  takeBack(key: TimedKey): boolean;
  loadURL(url: string): void;
  /** Opens an address in a tab, also when the tab's page is still being made. */
  loadInTab(tabId: string, url: string): void;
  back(): void;
  /** Leads the tab away from the warning about a known threat. */
  toSafety(tabId: string): void;
  forward(): void;
  reload(options?: { ignoreCache?: boolean }): void;
  stop(): void;
  /** Closes the popup that has the keyboard. False when none has. */
  closePopup(): boolean;
  /**
   * Whether the tabs may close, perhaps after a question to the user. Null at once when none of their pages can have anything to lose.
   * `asking` is called when the question comes up.
   */
  mayClose(tabIds: string[], asking?: () => void): Promise<boolean> | null;
  /** Whether the tabs may go to sleep. Answers those that stay awake. */
  keepAwake(tabIds: string[]): Promise<string[]> | null;
  /** Whether somebody has written in the tab's page in this window. */
  isWritten(tabId: string): boolean;
  /** These tabs are about to be closed and may be wanted back: until `endClosed` their pages live on, out of sight. */
  keepClosed(tabIds: string[]): void;
  endClosed(tabIds: string[]): void;
  edit(operation: 'cut' | 'copy' | 'paste'): void;
  copyImageAt(x: number, y: number): void;
  replaceMisspelling(word: string): void;
  downloadURL(url: string): void;
  findInPage(text: string, options: FindOptions): void;
  stopFindInPage(): void;
};

/** `webContentsId` is the number by which the main process knows a tab's page; -1 while it has none. */
export type ContentId = { tabId: string; webContentsId: number; live: boolean };

/** Empty on the phone, whose host shows pages itself. */
export const navRef: { current: ContentNav | null } = { current: null };
export const contentIdsRef: { current: () => ContentId[] } = { current: () => [] };
/** The number of one tab's page, without going through all tabs. */
export const pageIdRef: { current: (tabId: string) => number } = { current: () => -1 };

/** The popup over a tab's page that has the keyboard, or had it before the frame. Null when the tab's own page has or had it. */
export type PopupInUse = {
  readonly id: number;
  readonly url: string;
  readonly title: string;
  canGoBack: boolean;
  canGoForward: boolean;
};
export const popupRef: { current: (tabId: string) => PopupInUse | null } = { current: () => null };

/** The reader, while it lies over the active page and has the keys in its place. */
export type PageCover = {
  element: HTMLElement;
  takeKeyboard(): void;
  find(text: string, options: FindOptions): void;
  stopFind(): void;
};
export const coverRef: { current: PageCover | null } = { current: null };

/** The field of the find bar, while somebody searches. */
export type FindField = {
  takeKeyboard(): void;
};
export const findRef: { current: FindField | null } = { current: null };

export const brandmarkRef: { current: HTMLElement | null } = { current: null };
export const favoriteButtonRef: { current: HTMLElement | null } = { current: null };
export const gridElRef: { current: HTMLElement | null } = { current: null };

export function tabIdForWebContents(ids: ContentId[], webContentsId: number): string | null {
  if (webContentsId <= 0) return null;
  return ids.find((entry) => entry.live && entry.webContentsId === webContentsId)?.tabId ?? null;
}

/** The number of a tab's page, or -1. */
export const webContentsIdOf = (tabId: string | null): number => (tabId === null ? -1 : pageIdRef.current(tabId));

export const popupOf = (tabId: string | null): PopupInUse | null => (tabId === null ? null : popupRef.current(tabId));
/** The number of the page that is meant by whoever says "this page". */
export const idInUse = (tabId: string | null): number => popupOf(tabId)?.id ?? webContentsIdOf(tabId);
