/** Sites behind a password of their server, and proxies that want one: asked in a window of the browser's own, which no page can draw. */
import type { ServerLogin, ServerLoginRequest } from '../../platform/index.ts';
import { shortSiteName } from '../../shared/site-name.ts';
import { isThisMachine } from '../../shared/web-address.ts';
import type { Shell } from '../shell/index.ts';

/** Servers can choose any realm name. Nobody reads more than this, and a longer one would push the buttons out of view. */
const LONGEST_NAME = 120;

export async function askForServerLogin(
  { platform, windows }: Shell,
  { contents, origin, realm, proxy, forPage, again, signal }: ServerLoginRequest,
): Promise<ServerLogin | null> {
  if (contents.window) await windows.untilInFront(contents.window, signal);
  if (signal.aborted) return null;
  const place = realm.replace(/\s+/g, ' ').trim().slice(0, LONGEST_NAME);
  return await platform.dialogs.login({
    message: `${proxy ? 'The proxy ' : ''}${shortSiteName(origin)} asks for a username and password.`,
    detail: [
      place && `It calls this area “${place}”.`,
      origin.startsWith('http:') &&
        !isThisMachine(new URL(origin).hostname) &&
        !proxy &&
        'The connection is not secure: others on the network could read what you enter.',
    ]
      .filter(Boolean)
      .join('\n'),
    again,
    parent: contents.window,
    awaitedBy: forPage ? contents : null,
    signal,
  });
}
