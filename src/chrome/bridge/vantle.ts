/** The page's global `vantle`. The phone's host offers a part of it, so events are optional there. */
import type { VantleCommand } from '../../shared/bridge/vantle-commands.ts';
import type { TimedKey } from '../../shared/page-key.ts';
import type { ChromeConfig, DockPatch, DownloadRecord, Toast, UpdateStatus } from '../../shared/records.ts';
import type { NormalizedManifest } from '../state/pwa-verdict-cache.ts';
import type { CertRequest, ChromePatch, ContextMenuParams, DisplayMediaRequest, PermissionRequest } from '../state/types.ts';

type Listen<Payload> = (listener: (payload: Payload) => void) => () => void;
type Ask = (request?: any) => Promise<any>;

/** What main tells about its store: fields of the page's store, and how far the shared dock has come. */
export type StatePatch = Exclude<ChromePatch, { tabPatch: object }> & Partial<Pick<DockPatch, 'dockRevision' | 'dockVersion' | 'renamed'>> & {
  sharedConfig?: Partial<ChromeConfig>;
  /** This profile's data was deleted; what the page keeps for it goes as well. */
  forgetProfile?: string;
};
export type ThreatVerdict = { action: 'block'; ruleId: string; category: string; host: string };

export type VantleBridge = {
  /** Rejects with the main process's message. Callers that only act may ignore the answer, but must catch. */
  invoke(command: VantleCommand, args?: unknown): Promise<any>;
  subscribe: Listen<StatePatch>;
  onNewTab: Listen<{ url: string; background: boolean; fromAppStore?: boolean }>;
  onExternalOpen: Listen<{ url: string }>;
  onOpenApp: Listen<{ url: string; appId: string; title?: string; icon?: string }>;
  onCloseTabByWc: Listen<{ wcId: number }>;
  onManifest: Listen<{ wcId: number; parsed: NormalizedManifest | null }>;
  onMenuAction: Listen<string>;
  onRunCommand: Listen<string>;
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
  getUpdateStatus(): Promise<UpdateStatus | null>;
  installUpdate(): Promise<unknown>;
  remoteSuggestions: { request(input: unknown): Promise<any>; cancel(requestId: string): Promise<unknown> };
  passwords: Record<
    | 'list' | 'generationPolicy' | 'setGenerationPolicy' | 'save' | 'generate' | 'delete' | 'reveal' | 'capture' | 'generateForPage'
    | 'generateFromSuggestion' | 'autofill' | 'exportPortable' | 'importPreview' | 'importCommit' | 'importUndo'
    | 'chromiumImportPreview' | 'chromiumImportCommit' | 'breachCheck' | 'cancelBreachCheck',
    Ask
  >;
  onPermissionRequest: Listen<PermissionRequest>;
  onDisplayMediaRequest: Listen<DisplayMediaRequest>;
  onDisplayMediaDismiss: Listen<{ id: string }>;
  onCertRequest: Listen<CertRequest>;
  onToast: Listen<Toast>;
  onToastPatch: Listen<{ id: string; patch: Partial<Toast> }>;
  onToastDismiss: Listen<{ id: string }>;
  onBookmarkImportUndo: Listen<{ ids: unknown; kind?: string; groupIds?: unknown; folderIds?: unknown }>;
  inspect: {
    setSource(snapshot: unknown): Promise<unknown>;
    invoke(channel: string, payload: unknown): Promise<any>;
    subscribe(event: string, listener: (data: any) => void): () => void;
  };
};

export type MediaEntry = { webContentsId: number; state: 'playing' | 'paused' };

declare global {
  var vantle: VantleBridge;
}

/** For commands whose answer nobody reads. */
export function tell(command: VantleCommand, args?: unknown): void {
  vantle.invoke(command, args).catch((error) => console.warn(`${command}: ${error instanceof Error ? error.message : error}`));
}
