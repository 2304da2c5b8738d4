/** Everything that passes between the chrome page and the main process, one entry for each capability. */
import { accountsBridge } from './accounts.ts';
import { adblockBridge } from './adblock.ts';
import { chatBridge } from './chat.ts';
import { configurationBridge } from './configuration.ts';
import { dockBridge } from './dock.ts';
import { downloadsBridge } from './downloads.ts';
import { extensionsBridge } from './extensions.ts';
import { feedbackBridge } from './feedback.ts';
import { grantsBridge } from './grants.ts';
import { historyBridge } from './history.ts';
import { importBridge } from './import.ts';
import { inspectBridge } from './inspect.ts';
import { mediaBridge } from './media.ts';
import { menuBridge } from './menu.ts';
import { noticesBridge } from './notices.ts';
import { pagesBridge } from './pages.ts';
import { passkeysBridge } from './passkeys.ts';
import { passwordsBridge } from './passwords.ts';
import { permissionsBridge } from './permissions.ts';
import { phoneBridge } from './phone.ts';
import { readerBridge } from './reader.ts';
import { settingsWindowsBridge } from './settings-windows.ts';
import { shellBridge } from './shell.ts';
import { sitesBridge } from './sites.ts';
import { suggestionsBridge } from './suggestions.ts';
import { syncBridge } from './sync.ts';
import { threatsBridge } from './threats.ts';
import { toolsBridge } from './tools.ts';
import { translationBridge } from './translation.ts';
import { updatesBridge } from './updates.ts';
import { windowsBridge } from './windows.ts';
import { writingBridge } from './writing.ts';

/**
 * A bridge must be listed here, not just imported, to count: the array supplies both the entries
 * that `joined` copies at run time and the types it infers. The order decides only the order of
 * names in the joined tables, since a repeated name within a kind throws instead of replacing the
 * earlier one.
 */
const ROOMS = [
  shellBridge,
  windowsBridge,
  writingBridge,
  accountsBridge,
  configurationBridge,
  adblockBridge,
  dockBridge,
  historyBridge,
  sitesBridge,
  pagesBridge,
  chatBridge,
  readerBridge,
  translationBridge,
  permissionsBridge,
  noticesBridge,
  downloadsBridge,
  menuBridge,
  settingsWindowsBridge,
  grantsBridge,
  mediaBridge,
  passkeysBridge,
  passwordsBridge,
  inspectBridge,
  extensionsBridge,
  importBridge,
  feedbackBridge,
  suggestionsBridge,
  syncBridge,
  threatsBridge,
  toolsBridge,
  updatesBridge,
  phoneBridge,
];

type Kind = 'commands' | 'routes' | 'events';
/**
 * Distributes over the union of rooms. A room without the kind yields `never`, which drops out of
 * the union: for 'routes', `readerBridge` adds nothing, while `updatesBridge` adds its two routes.
 */
type TableOf<Room, Of extends Kind> = Room extends { [Key in Of]: infer Table } ? Table : never;
/**
 * Turns a union of tables into one table with all their names. Inferring from the parameter
 * position makes A | B into A & B, and the mapped type flattens that. On the plain union, `keyof`
 * would give only the names common to all tables.
 */
type All<Union> = (Union extends unknown ? (each: Union) => void : never) extends (all: infer Every) => void
  ? { [Name in keyof Every]: Every[Name] }
  : never;

/** Joins everything the rooms declare of a kind into one table. */
export function joined<Of extends Kind>(kind: Of): All<TableOf<(typeof ROOMS)[number], Of>> {
  const all: Record<string, unknown> = {};
  for (const room of ROOMS as { [Key in Kind]?: Record<string, unknown> }[]) {
    for (const [name, declared] of Object.entries(room[kind] ?? {})) {
      // Names must be unique only within one kind, as each call starts with an empty table;
      // 'get-update-status' is therefore allowed as both a command and a route. `hasOwn` keeps
      // inherited names such as "toString" from counting as taken.
      if (Object.hasOwn(all, name)) throw new Error(`"${name}" is declared twice.`);
      all[name] = declared;
    }
  }
  // The loop sees only `unknown` values, so the compiler can't check this cast. It relies on the
  // type and the loop both reading `ROOMS`.
  return all as All<TableOf<(typeof ROOMS)[number], Of>>;
}
