/**
 * Whether someone is signed in, known before there is any page, although only a page can read the engine's cookies. The note contains
 * the time at which the sign-in expires and nothing secret, and follows every change of the cookie.
 */
import type { Session } from '../../platform/index.ts';
import type { Settings } from '../../shared/settings.ts';
import { isAuthCookie, readAuthToken } from '../accounts/index.ts';
import { writeJsonAtomic } from '../base/files.ts';
import { signedInFile, signedInUntil } from './signed-in-note.ts';

export type SignedIn = { check(): Promise<boolean> };

export function followSignIn(
  session: Session,
  settings: Settings,
  userData: string,
  { now = () => Date.now() / 1000 } = {},
): SignedIn {
  const file = signedInFile(userData);
  let until = signedInUntil(userData);
  const note = (next: number) => {
    if (next === until) return;
    until = next;
    writeJsonAtomic(file, { until: Number.isFinite(until) ? until : 0 });
  };
  session.cookies.on('changed', ({ cookie, removed, cause }) => {
    if (!isAuthCookie(cookie, settings) || (removed && cause === 'overwrite')) return;
    // A session cookie lasts as long as the engine, which runs as long as this process.
    note(removed || !cookie.value ? 0 : (cookie.expirationDate ?? Number.POSITIVE_INFINITY));
  });
  session.cookies.on('known', (cookies) => {
    if (!cookies.some((cookie) => isAuthCookie(cookie, settings))) note(0);
  });
  return {
    async check() {
      const lives = session
        .contents()
        .some(({ kind, destroyed }) => !destroyed && kind !== 'chrome' && kind !== 'small');
      if (!lives) return until > now();
      return (await readAuthToken(session.cookies, settings).catch(() => '')) !== '';
    },
  };
}
