/**
 * What the frame needs from the program around it. On a desktop, that is our main process, which leaves the pages to the frame; on a
 * phone, it is an app that shows them itself. `#host` is one of the two, and the build alone decides which. Whatever only one of them
 * has is behind a check that the compiler enforces: `host.desktop?.tell('keep-picture', …)`.
 */
import type { phoneBridge } from '../../shared/bridge/phone.ts';
import type { CommandAnswer, CommandArguments, VantleCommand } from '../../shared/bridge/vantle-commands.ts';
import type { mobileHistory, mobileRecentlyClosed } from './phone/pushed-lists.ts';
import type { VantleBridge } from './vantle.ts';

export type Host = Asking<CommonCommand> & {
  /** How much browsing history the host can store, in characters. */
  readonly historySize: number;
  /** Everything else that the host reports and answers. A phone's app supports part of it. */
  readonly bridge: Partial<VantleBridge> & Pick<VantleBridge, 'invoke'>;
} & ({ readonly desktop: Desktop; readonly phone: null } | { readonly desktop: null; readonly phone: Phone });

export type Desktop = Asking<Exclude<VantleCommand, PhoneCommand>> & { readonly bridge: VantleBridge };
export type Phone = Asking<PhoneCommand> & {
  /** What the phone's app knows about visited pages and closed tabs. */
  readonly history: typeof mobileHistory;
  readonly recentlyClosed: typeof mobileRecentlyClosed;
};

export type Asking<Command extends VantleCommand> = {
  /** The result of a command. Null if it failed or nothing handles it. */
  ask<Name extends Command>(command: Name, ...args: CommandArguments<Name>): Promise<CommandAnswer<Name> | null>;
  /** For commands whose result isn't needed. Never rejects. */
  tell<Name extends Command>(command: Name, ...args: CommandArguments<Name>): Promise<void>;
};

type PhoneCommand = keyof (typeof phoneBridge)['commands'] | 'open-account' | 'open-billing';
/** Commands of both the main process and a phone's app. */
type CommonCommand =
  | 'accounts-add'
  | 'accounts-list'
  | 'accounts-sign-out'
  | 'accounts-switch'
  | 'capture-webview'
  | 'ext-action-click'
  | 'ext-remove'
  | 'ext-set-enabled'
  | 'feedback-capable'
  | 'feedback-precapture'
  | 'feedback-shot'
  | 'feedback-submit'
  | 'media-control'
  | 'page-translation-info'
  | 'set-chrome-config'
  | 'set-search-engine'
  | 'sites-catalog'
  | 'threat-policy';
