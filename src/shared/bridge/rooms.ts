/** Everything that passes between the chrome page and the main process, one entry for each capability. */
import { accounts } from './accounts.ts';
import { configuration } from './configuration.ts';
import { dock } from './dock.ts';
import { downloads } from './downloads.ts';
import { extensions } from './extensions.ts';
import { importing } from './import.ts';
import { inspect } from './inspect.ts';
import { media } from './media.ts';
import { menu } from './menu.ts';
import { notices } from './notices.ts';
import { pages } from './pages.ts';
import { passkeys } from './passkeys.ts';
import { passwords } from './passwords.ts';
import { permissions } from './permissions.ts';
import { phoneHost } from './phone.ts';
import { shell } from './shell.ts';
import { sites } from './sites.ts';
import { suggestions } from './suggestions.ts';
import { sync } from './sync.ts';
import { threats } from './threats.ts';
import { tools } from './tools.ts';
import { updates } from './updates.ts';
import { windows } from './windows.ts';

const ROOMS = [
  shell,
  windows,
  accounts,
  configuration,
  dock,
  sites,
  pages,
  permissions,
  notices,
  downloads,
  menu,
  media,
  passkeys,
  passwords,
  inspect,
  extensions,
  importing,
  suggestions,
  sync,
  threats,
  tools,
  updates,
  phoneHost,
];

type Kind = 'commands' | 'routes' | 'events';
type TableOf<Room, Of extends Kind> = Room extends { [Key in Of]: infer Table } ? Table : never;
type All<Union> = (Union extends unknown ? (each: Union) => void : never) extends (all: infer Every) => void
  ? { [Name in keyof Every]: Every[Name] }
  : never;

/** One table of all that the rooms declare of a kind. */
export function joined<Of extends Kind>(kind: Of): All<TableOf<(typeof ROOMS)[number], Of>> {
  const all: Record<string, unknown> = {};
  for (const room of ROOMS as { [Key in Kind]?: Record<string, unknown> }[]) {
    for (const [name, declared] of Object.entries(room[kind] ?? {})) {
      if (Object.hasOwn(all, name)) throw new Error(`"${name}" is declared twice.`);
      all[name] = declared;
    }
  }
  return all as All<TableOf<(typeof ROOMS)[number], Of>>;
}
