/** The desktop under us. `src/platform/chromium` draws it with the system's Chromium; nothing else knows that engine. */
import type { Channels } from './channels.ts';
import type { ContentsRegistry } from './contents.ts';
import type {
  Clipboard,
  Dialogs,
  Displays,
  Notifications,
  PowerSaver,
  Secrets,
  Shortcuts,
  System,
  SystemPasskeys,
  Theme,
  Tray,
} from './desktop.ts';
import type { Source } from './events.ts';
import type { OpenOwnWindow } from './own-window.ts';
import type { Pictures } from './pictures.ts';
import type { Sessions } from './session.ts';
import type { OpenUnseen } from './unseen.ts';
import type { Windows } from './window.ts';

export type * from './channels.ts';
export type * from './contents.ts';
export { OWN_WORLD, PAGE_WORLD } from './contents.ts';
export type * from './desktop.ts';
export { EngineError, isPageGone, PageGone, unlessAborted } from './errors.ts';
export type { Source, Unlisten } from './events.ts';
export { Emitter } from './events.ts';
export type * from './inspection.ts';
export type * from './own-window.ts';
export type * from './pictures.ts';
export type * from './session.ts';
export type * from './unseen.ts';
export type * from './window.ts';

export interface Platform {
  readonly windows: Windows;
  readonly contents: ContentsRegistry;
  readonly sessions: Sessions;
  readonly channels: Channels;
  readonly dialogs: Dialogs;
  /** Opens one of the windows in `src/windows`, which hold more than a question. */
  readonly openWindow: OpenOwnWindow;
  readonly secrets: Secrets;
  /** Null if the system has none, as on Linux. */
  readonly systemPasskeys: SystemPasskeys | null;
  readonly notifications: Notifications;
  readonly tray: Tray;
  readonly clipboard: Clipboard;
  readonly displays: Displays;
  readonly theme: Theme;
  readonly shortcuts: Shortcuts;
  readonly powerSaver: PowerSaver;
  readonly pictures: Pictures;
  /** Starts an engine for hidden pages. */
  readonly openUnseen: OpenUnseen;
  readonly system: System;
  /** If the engine ends on its own, it is restarted and the windows return with their pages; after "lost", it can't be. */
  readonly engine: Source<{ died: [{ reason: string }]; restarted: []; lost: [{ reason: string }] }>;
  /** What the engine downloads by itself later, for example for protected videos: by id, with title, status, and version. */
  components(): Promise<unknown>;
  /** Call this when the program begins to quit: an engine that ends from now on is not restarted. */
  leave(): void;
  /** Ends the engine and all its processes. Safe to call more than once. */
  dispose(): Promise<void>;
}
