/**
 * For apps that put a project online. The provider's pages lie over a part of the app's own page, where the user signs in by hand; the
 * app then leads through them.
 */
import { allowNextOf } from '../guard/index.ts';
import { type AppCalls, attachPageOver, type Capability, perShell } from '../shell/index.ts';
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

const calls: AppCalls = {
  'publish:view-open': ({ page, tell }, view, shell) =>
    pagesOf.of(shell).open(page, view, (news) => tell('publish:view', news)),
  'publish:view-change': ({ page }, change, shell) => pagesOf.of(shell).change(page, change),
  'publish:view-close': ({ page }, { id }, shell) => pagesOf.of(shell).close(page, id),
  'publish:execute-js': (_caller, { guestId, code }, shell) => pagesOf.of(shell).executeJs(guestId, code),
  'publish:run-click-sequence': (_caller, { guestId, actions }, shell) =>
    pagesOf.of(shell).runClickSequence(guestId, actions),
  'publish:wait-for-selector': (_caller, { guestId, ...wanted }, shell) =>
    pagesOf.of(shell).waitForSelector(guestId, wanted),
  'publish:read-cookie': (_caller, { name }, shell) => pagesOf.of(shell).readCookie(name),
  'publish:clear-session': (_caller, _, shell) => pagesOf.of(shell).clearSession(),
  'github:open-login-window': ({ page }, { authorizeUrl }, shell) =>
    openLoginWindow(shell, sessionOf.of(shell), authorizeUrl, page.window),
};

export const publish: Capability = { name: 'publishing', calls };
