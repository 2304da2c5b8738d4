/** Sites behind a password of their server, and proxies that want one: asked over the page, or in a window of its own if that is small. */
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
  const place = realm.replace(/\s+/g, ' ').trim().slice(0, LONGEST_NAME);
  const question = {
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
  };
  await platform.windows.untilPause();
  if (signal.aborted) return null;
  const answer = contents.ask('login', question, signal);
  if (answer) return await answer;
  if (contents.window) await windows.untilInFront(contents.window, signal);
  if (signal.aborted) return null;
  return await platform.dialogs.login({
    ...question,
    parent: contents.window,
    awaitedBy: forPage ? contents : null,
    signal,
  });
}
