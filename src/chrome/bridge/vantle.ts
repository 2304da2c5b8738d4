/** The page's global `vantle`. The phone's host offers a part of it, so events are optional there. */
import type { BridgeRoute, RouteAnswer, RouteArguments } from '../../shared/bridge/bridge-port-protocol.ts';
import type { CommandAnswer, CommandArguments, VantleCommand } from '../../shared/bridge/vantle-commands.ts';
import type { TimedKey } from '../../shared/page-key.ts';
import type { ChromeConfig, DockPatch, DownloadRecord, Toast, UpdateStatus } from '../../shared/records.ts';
import type { HistoryChange } from '../state/history-record.ts';
import type { NormalizedManifest } from '../state/pwa-verdict-cache.ts';
import type {
  CertRequest,
  ChromePatch,
  ContextMenuParams,
  DisplayMediaRequest,
  PermissionRequest,
} from '../state/types.ts';

type Listen<Payload> = (listener: (payload: Payload) => void) => () => void;
type Ask<Route extends BridgeRoute> = (...request: RouteArguments<Route>) => Promise<RouteAnswer<Route>>;

/** What main tells about its store: fields of the page's store, and how far the shared dock has come. */
export type StatePatch = Exclude<ChromePatch, { tabPatch: object }> &
  Partial<Pick<DockPatch, 'dockRevision' | 'dockVersion' | 'renamed'>> & {
    sharedConfig?: Partial<ChromeConfig>;
    /** This profile's data was deleted; what the page keeps for it goes as well. */
    forgetProfile?: string;
    /** The newest changes of the browsing history, which an engine that ended by itself may have lost. */
    visits?: HistoryChange[];
  };
export type ThreatVerdict = { action: 'block'; ruleId: string; category: string; host: string };

export type VantleBridge = {
  /**
   * Rejects with the main process's message. Callers that only act may ignore the answer, but must catch. Null instead of an
   * answer: nobody in this build has one.
   */
  invoke<Command extends VantleCommand>(
    command: Command,
    ...args: CommandArguments<Command>
  ): Promise<CommandAnswer<Command> | null>;
  subscribe: Listen<StatePatch>;
  onNewTab: Listen<{ url: string; background: boolean; fromAppStore?: boolean }>;
  onExternalOpen: Listen<{ url: string }>;
  onOpenApp: Listen<{ url: string; appId: string; title?: string; icon?: string }>;
  onCloseTabByWc: Listen<{ wcId: number }>;
  onManifest: Listen<{ wcId: number; parsed: NormalizedManifest | null }>;
  onMenuAction: Listen<string>;
  /** `touched`: the page where it was pressed may have something to lose. */
  onRunCommand(listener: (command: string, touched: boolean) => void): () => void;
  onTyped: Listen<TimedKey>;
  onThreatPolicy: Listen<{ rules?: unknown[] }>;
  onThreatBlocked: Listen<{ webContentsId: number; verdict: ThreatVerdict }>;
  onRecentlyClosedWindows(listener: () => void): () => void;
  onGuestFocus: Listen<{ webContentsId: number }>;
  /** The window is to be closed; the number goes back with every "leave-answer". */
  onAskToLeave: Listen<number>;
  onFullscreenChange(listener: (on: boolean, safeTop: number) => void): () => void;
  onContextMenu: Listen<ContextMenuParams>;
  onDownloads: Listen<DownloadRecord[]>;
  onMediaPlayback: Listen<MediaEntry[]>;
  onPdfResponse: Listen<any>;
  onPush: Listen<{ uri?: string }>;
  onBinariesProgress: Listen<any>;
  onUpdateStatus: Listen<UpdateStatus>;
  getUpdateStatus: Ask<'get-update-status'>;
  installUpdate: Ask<'install-update'>;
  remoteSuggestions: { request: Ask<'vantle:remote-suggestions:request'>; cancel(requestId: string): Promise<unknown> };
  passwords: { [Method in keyof typeof PASSWORD_ROUTES]: Ask<(typeof PASSWORD_ROUTES)[Method]> };
  onPermissionRequest: Listen<PermissionRequest>;
  onDisplayMediaRequest: Listen<DisplayMediaRequest>;
  onDisplayMediaDismiss: Listen<{ id: number }>;
  onCertRequest: Listen<CertRequest>;
  onToast: Listen<Toast>;
  onToastPatch: Listen<{ id: string; patch: Partial<Toast> }>;
  onToastDismiss: Listen<{ id: string }>;
  onBookmarkImportUndo: Listen<{ ids: unknown; kind?: string; groupIds?: unknown; folderIds?: unknown }>;
  inspect: {
    setSource: Ask<'vantle:inspect:set-source'>;
    invoke(channel: string, payload: unknown): Promise<unknown>;
    subscribe(event: string, listener: (data: any) => void): () => void;
  };
};

export const PASSWORD_ROUTES = {
  list: 'vantle:passwords:list',
  generationPolicy: 'vantle:passwords:generation-policy',
  setGenerationPolicy: 'vantle:passwords:set-generation-policy',
  save: 'vantle:passwords:save',
  generate: 'vantle:passwords:generate',
  delete: 'vantle:passwords:delete',
  reveal: 'vantle:passwords:reveal',
  capture: 'vantle:passwords:capture',
  generateForPage: 'vantle:passwords:generate-for-page',
  generateFromSuggestion: 'vantle:passwords:generate-from-suggestion',
  autofill: 'vantle:passwords:autofill',
  exportPortable: 'vantle:passwords:export',
  importPreview: 'vantle:passwords:import-preview',
  importCommit: 'vantle:passwords:import-commit',
  importUndo: 'vantle:passwords:import-undo',
  chromiumImportPreview: 'vantle:passwords:chromium-import-preview',
  chromiumImportCommit: 'vantle:passwords:chromium-import-commit',
  breachCheck: 'vantle:passwords:breach-check',
  cancelBreachCheck: 'vantle:passwords:breach-cancel',
} as const satisfies Record<string, BridgeRoute>;

export type MediaEntry = { webContentsId: number; state: 'playing' | 'paused' };

declare global {
  var vantle: VantleBridge;
}

/** For commands whose answer nobody reads. Never rejects. */
export async function tell<Command extends VantleCommand>(
  command: Command,
  ...args: CommandArguments<Command>
): Promise<void> {
  await vantle
    .invoke(command, ...args)
    .catch((error) => console.warn(`${command}: ${error instanceof Error ? error.message : error}`));
}
