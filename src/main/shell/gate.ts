/** Checks everything that the chrome page does beyond its own window. Nothing here throws. */
import type { Contents, ContentsRegistry, Dialogs, Window } from '../../platform/index.ts';
import type { Confirmation } from '../../shared/bridge/declared.ts';

export type Question = Omit<Confirmation, 'declined'>;
type MessageBox = Parameters<Dialogs['messageBox']>[0];

/** "local" for our own installed app. The engine has no other app, so checking the scheme is enough. */
export function callerOriginFor(documentUrl: string): 'local' | 'remote' {
  const protocol = URL.parse(documentUrl)?.protocol;
  return protocol === 'file:' || protocol === 'isolated-app:' ? 'local' : 'remote';
}

export type OwnedGuestResult =
  { ok: true; guest: Contents } | { ok: false; reason: 'bad-id' | 'no-guest' | 'not-owned' };

/** The guest with this id, if it belongs to the window. The engine decides that; the chrome page only gives the id. */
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

/** Return, Escape, and closing the dialog all mean Cancel, and so does a dialog that can't be shown. */
export async function confirmDestructive(
  { title, message, detail, button }: Question,
  show: (box: MessageBox) => Promise<number>,
  subject?: string,
): Promise<boolean> {
  try {
    return (
      (await show({
        type: 'warning',
        title,
        message,
        detail: subject ? `${subject}\n\n${detail}` : detail,
        buttons: ['Cancel', button],
        defaultId: 0,
        cancelId: 0,
      })) === 1
    );
  } catch {
    return false;
  }
}
