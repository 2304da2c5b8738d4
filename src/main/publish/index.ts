/**
 * For apps that put a project online. The provider's pages cover a part of the app's own page. The user signs in there by hand, and the
 * app then works through them.
 */
import type { Caller } from '../calls/index.ts';
import { requestRights } from '../daemon/index.ts';
import { allowNextOf } from '../guard/index.ts';
import { DEFAULT_LOCAL_ID } from '../identities/index.ts';
import { type AppCalls, attachPageOver, type Capability, perShell, type Shell } from '../shell/index.ts';
import { openLoginWindow } from './login-window.ts';
import { ProviderPages, PUBLISH_PARTITION } from './provider-pages.ts';

const sessionOf = perShell((shell) => {
  const session = shell.platform.sessions.of(PUBLISH_PARTITION);
  const identity = shell.identities.default;
  shell.eachCapability((capability) => capability.storageOpened?.({ session, identity }, shell));
  return session;
});
const pagesOf = perShell(
  (shell) =>
    new ProviderPages({
      contents: shell.platform.contents,
      session: sessionOf.of(shell),
      attach(page, below) {
        const context = below.window && shell.contextOf(below.window);
        if (context) attachPageOver(context, page, below);
      },
      allow: (page) => allowNextOf(shell, page),
    }),
);

/** The providers' pages, for apps that the user has given this permission. */
async function allowed(shell: Shell, caller: Caller): Promise<ProviderPages> {
  await requestRights(shell, caller, { publish: true });
  return pagesOf.of(shell);
}

const calls: AppCalls = {
  'publish:view-open': async (caller, view, shell) =>
    (await allowed(shell, caller)).open(caller, view, (news) => caller.tell('publish:view', news)),
  'publish:view-change': (caller, change, shell) => pagesOf.of(shell).change(caller, change),
  'publish:view-close': (caller, { id }, shell) => pagesOf.of(shell).close(caller, id),
  'publish:execute-js': async (caller, { guestId, code }, shell) =>
    (await allowed(shell, caller)).executeJs(caller, guestId, code),
  'publish:run-click-sequence': async (caller, { guestId, actions }, shell) =>
    (await allowed(shell, caller)).runClickSequence(caller, guestId, actions),
  'publish:wait-for-selector': async (caller, { guestId, ...wanted }, shell) =>
    (await allowed(shell, caller)).waitForSelector(caller, guestId, wanted),
  'publish:read-cookie': async (caller, { name }, shell) => (await allowed(shell, caller)).readCookie(caller, name),
  'publish:clear-session': async (caller, _, shell) => (await allowed(shell, caller)).clearSession(),
  async 'github:open-login-window'(caller, { authorizeUrl }, shell) {
    await requestRights(shell, caller, { publish: true });
    await openLoginWindow(shell, sessionOf.of(shell), authorizeUrl, caller.page.window);
  },
};

export const publish: Capability = {
  name: 'publishing',
  calls,
  /** The sign-ins at providers belong to the first account, although they are stored separately from its pages. */
  async releaseProfile({ id }, { platform }) {
    if (id === DEFAULT_LOCAL_ID) await platform.sessions.of(PUBLISH_PARTITION).forget();
  },
};
