/** The page's global `vantle`. The phone's host offers a part of it, so events are optional there. */
import type {
  BridgeEventChannel,
  BridgeRoute,
  EventPayload,
  RouteAnswer,
  RouteArguments,
} from '../../shared/bridge/bridge-port-protocol.ts';
import type { CommandAnswer, CommandArguments, VantleCommand } from '../../shared/bridge/vantle-commands.ts';
import type { ToldState } from '../../shared/bridge/shell.ts';

type Listen<Payload extends readonly unknown[]> = (listener: (...payload: Payload) => void) => () => void;
type Ask<Route extends BridgeRoute> = (...request: RouteArguments<Route>) => Promise<RouteAnswer<Route>>;

/** Each event that the main process can send has its own listener: "vantle:new-tab" has `onNewTab`. */
export type BridgeEvents = {
  [Channel in Exclude<BridgeEventChannel, OwnName> as `on${Pascal<Channel>}`]: Listen<EventPayload<Channel>>;
};
type OwnName = 'vantle:state' | 'window-fullscreen-changed' | 'vantle:inspect:event';
type Pascal<Text extends string> = Text extends `vantle:${infer Rest}`
  ? Pascal<Rest>
  : Text extends `${infer Word}-${infer Rest}`
    ? `${Capitalize<Word>}${Pascal<Rest>}`
    : Capitalize<Text>;

export type VantleBridge = BridgeEvents & {
  /**
   * Rejects with the main process's message. Callers may ignore the result, but must catch. Null instead of a result: nothing in this build
   * handles the command.
   */
  invoke<Command extends VantleCommand>(
    command: Command,
    ...args: CommandArguments<Command>
  ): Promise<CommandAnswer<Command> | null>;
  subscribe: Listen<[patch: ToldState]>;
  onFullscreenChange: Listen<[on: boolean, safeTop: number]>;
  getUpdateStatus: Ask<'get-update-status'>;
  installUpdate: Ask<'install-update'>;
  remoteSuggestions: { request: Ask<'vantle:remote-suggestions:request'>; cancel(requestId: string): Promise<unknown> };
  passwords: { [Method in keyof typeof PASSWORD_ROUTES]: Ask<(typeof PASSWORD_ROUTES)[Method]> };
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
  startOver: 'vantle:passwords:start-over',
} as const satisfies Record<string, BridgeRoute>;

declare global {
  var vantle: VantleBridge;
}

/** For commands whose result isn't needed. Never rejects. */
export async function tell<Command extends VantleCommand>(
  command: Command,
  ...args: CommandArguments<Command>
): Promise<void> {
  await vantle
    .invoke(command, ...args)
    .catch((error) => console.warn(`${command}: ${error instanceof Error ? error.message : error}`));
}

/** The result, or null if the main process failed or isn't there. If you don't need the result, use `tell`. */
export async function ask<Command extends VantleCommand>(
  command: Command,
  ...args: CommandArguments<Command>
): Promise<CommandAnswer<Command> | null> {
  try {
    return (await vantle.invoke(command, ...args)) ?? null;
  } catch {
    return null;
  }
}
