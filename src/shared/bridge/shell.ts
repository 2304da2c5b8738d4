/** What every shell window has: its state and its keys. */
import type { TimedKey } from '../page-key.ts';
import type {
  AccountMenu,
  ChromeConfig,
  DockPatch,
  ExtensionListState,
  PanelState,
  SplitView,
  Toast,
  WindowViewState,
} from '../records.ts';
import { event, everyWindow, request, state } from './declared.ts';

/** The account that a window names. `isSignedOut`: its user has signed out, and nobody else has signed in yet. */
export type WindowProfile = { id: string; name: string; isSignedOut?: true };

/** Fields of the page's store, of which `ui` is merged one level deep, and changes to what all windows of the identity share. */
export type ToldState = Partial<DockPatch> & {
  primaryWindow?: boolean;
  privateWindow?: boolean;
  profile?: WindowProfile | null;
  activeTabId?: string | null;
  activeAppId?: string | null;
  split?: SplitView | null;
  theme?: 'light' | 'dark';
  themeSource?: 'system' | 'light' | 'dark';
  config?: ChromeConfig;
  toasts?: Toast[];
  ui?: {
    account?: AccountMenu | null;
    searchQueryUrl?: string;
    panel?: PanelState | null;
    fullscreen?: boolean;
    /** Anything else that the frame shows, under the name it has there. */
    [name: string]: unknown;
  };
  extensions?: ExtensionListState;
  sharedConfig?: Partial<ChromeConfig>;
  /** This profile's data was deleted, so the page must delete what it stores for it too. */
  forgetProfile?: string;
};

export const shellBridge = {
  commands: {
    /** The window's complete state arrives on "vantle:state". */
    ready: request<() => null>({ from: everyWindow }),
    'set-window-view-state': request<
      (view: Omit<WindowViewState, 'activeTabId'> & { activeTabId: string | null }) => { ok: true }
    >({ from: everyWindow }),
  },
  events: {
    'vantle:state': event<[patch: ToldState]>('record'),
    /** An action from the menu bar, on systems that have one. */
    'menu-action': event<[action: string]>('text'),
    /** `touched`: the page where the shortcut was pressed may have something to lose. */
    'vantle:run-command': event<[command: string, touched: boolean, time?: number]>('text'),
    'vantle:typed': event<[typed: TimedKey]>('record'),
    /** All keys typed into the page before the user left it have been sent. */
    'vantle:typed-all': event<[]>('nothing'),
    'window-fullscreen-changed': state<[on: boolean, safeTop?: number]>('boolean'),
  },
};
