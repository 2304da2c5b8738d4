/** Checks between the chrome page and commands that reach beyond its own window. Nothing here throws. */
import type { Contents, ContentsRegistry, Dialogs, Window } from '../../platform/index.ts';
import type { CommandAnswer, VantleCommand } from '../../shared/bridge/vantle-commands.ts';
import type { Refused } from '../../shared/bridge/declared.ts';
import type { Settings } from '../../shared/settings.ts';

type MessageBox = Parameters<Dialogs['messageBox']>[0];

/** The commands that can be refused in this way: they declare it among their answers, so that the chrome page reckons with it. */
export type CommandWith<Refusal extends Refused> = {
  [Command in VantleCommand]: Refusal extends CommandAnswer<Command> ? Command : never;
}[VantleCommand];

/** Answered only to the installed chrome page, never to a hosted copy of it. */
const LOCAL_ONLY_COMMANDS: readonly VantleCommand[] = ['quib-token'];
export const isLocalOnlyCommand = (command: VantleCommand): boolean => LOCAL_ONLY_COMMANDS.includes(command);

/** Our installed app is the only one that the engine has, so its scheme names it. */
export function callerOriginFor(documentUrl: string): 'local' | 'remote' {
  const protocol = URL.parse(documentUrl)?.protocol;
  return protocol === 'file:' || protocol === 'isolated-app:' ? 'local' : 'remote';
}

/** The address prefix itself when it is exactly one of the engines that the settings offer. */
export function allowedSearchQueryUrl(value: unknown, settings: Settings): string | null {
  return settings.searchEngines.find(({ prefix }) => prefix === value)?.prefix ?? null;
}

export type OwnedGuestResult =
  { ok: true; guest: Contents } | { ok: false; reason: 'bad-id' | 'no-guest' | 'not-owned' };

/** Who holds a guest is known from the engine; the chrome page only names it. */
export function resolveOwnedGuest(
  rawId: unknown,
  win: Window,
  contents: Pick<ContentsRegistry, 'byId'>,
): OwnedGuestResult {
  const id = typeof rawId === 'string' ? Number(rawId) : rawId;
  if (!Number.isInteger(id) || (id as number) <= 0) return { ok: false, reason: 'bad-id' };
  const guest = contents.byId(id as number);
  if (!guest || guest.destroyed) return { ok: false, reason: 'no-guest' };
  return guest.window === win && guest !== win.contents ? { ok: true, guest } : { ok: false, reason: 'not-owned' };
}

export type RateLimitSpec = { limit: number; windowMs: number };
export type RateLimitRefusal = { ok: false; reason: 'rate-limited' } & RateLimitSpec;

const perMinute = (limit: number): RateLimitSpec => ({ limit, windowMs: 60_000 });

export const COMMAND_RATE_LIMITS: Partial<Record<CommandWith<RateLimitRefusal>, RateLimitSpec>> = {
  'fetch-icon': perMinute(240),
  'sessions-send-tab': perMinute(10),
  'sessions-open-here': perMinute(30),
  'sessions-shutdown': perMinute(10),
  // The chrome page writes the shared dock at once, one call for each tab while a session is restored.
  'set-session': perMinute(300),
  'site-permissions-set': perMinute(30),
  'cert-respond': perMinute(20),
  'permission-respond': perMinute(30),
  'clipboard-write': perMinute(60),
};

export class CommandRateLimiter {
  readonly #now: () => number;
  readonly #limits: Partial<Record<string, RateLimitSpec>>;
  readonly #accepted = new Map<string, number[]>();

  constructor(now: () => number = Date.now, limits: Partial<Record<string, RateLimitSpec>> = COMMAND_RATE_LIMITS) {
    this.#now = now;
    this.#limits = limits;
  }

  /** Null counts the call and lets it pass. Refused calls do not lengthen the wait. */
  refuse(command: string): RateLimitRefusal | null {
    const spec = this.#limits[command];
    if (!spec) return null;
    const now = this.#now();
    const recent = (this.#accepted.get(command) ?? []).filter((time) => now - time < spec.windowMs);
    this.#accepted.set(command, recent);
    if (recent.length >= spec.limit) return { ok: false, reason: 'rate-limited', ...spec };
    recent.push(now);
    return null;
  }
}

export type DestructiveAction =
  'accounts-delete-data' | 'passkey-delete' | 'clear-site-data' | 'download-open' | 'install-update';

const DESTRUCTIVE_CONFIRMATIONS: Record<
  DestructiveAction,
  { title: string; message: string; detail: string; confirm: string }
> = {
  'accounts-delete-data': {
    title: 'Delete account data',
    message: 'Permanently delete this account’s data on this device?',
    detail:
      'Cookies, site storage, cache, saved passwords, passkeys, downloads and tabs for this account are removed from this device. This cannot be undone.',
    confirm: 'Delete',
  },
  'passkey-delete': {
    title: 'Delete passkey',
    message: 'Permanently delete this passkey?',
    detail:
      'You will no longer be able to sign in to that site with this device unless you have another way in. This cannot be undone.',
    confirm: 'Delete',
  },
  'clear-site-data': {
    title: 'Clear site data',
    message: 'Clear cookies and site data for this site?',
    detail: 'You will be signed out of the site and its offline data on this device is removed. This cannot be undone.',
    confirm: 'Clear',
  },
  'download-open': {
    title: 'Open download',
    message: 'Open this downloaded file?',
    detail: 'The file opens in whichever application your system associates with it.',
    confirm: 'Open',
  },
  'install-update': {
    title: 'Restart to update',
    message: 'Restart quibnet now to finish updating?',
    detail: 'The browser closes and reopens. Anything you have not saved in an open page is lost.',
    confirm: 'Restart',
  },
};

/** Return, Escape and closing the box all mean Cancel, and so does a box that cannot be shown. */
export async function confirmDestructive(
  action: DestructiveAction,
  show: (box: MessageBox) => Promise<number>,
  subject?: string,
): Promise<boolean> {
  if (!Object.hasOwn(DESTRUCTIVE_CONFIRMATIONS, action)) return false;
  const { title, message, detail, confirm } = DESTRUCTIVE_CONFIRMATIONS[action];
  try {
    return (
      (await show({
        type: 'warning',
        title,
        message,
        detail: subject ? `${subject}\n\n${detail}` : detail,
        buttons: ['Cancel', confirm],
        defaultId: 0,
        cancelId: 0,
      })) === 1
    );
  } catch {
    return false;
  }
}
