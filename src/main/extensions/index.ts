/** Extensions: small third-party programs that run in pages, in the background, and behind a button in the frame. */
import type { Contents, Unlisten } from '../../platform/index.ts';
import { type Capability, perShell, perWindow, type ShellWindowContext } from '../shell/index.ts';
import { iconOf, serveFiles } from './files.ts';
import { ExtensionHost } from './host.ts';
import { logInjections } from './log.ts';
import { isExtensionPopup } from './tabs.ts';

/**
 * The host is shared by all windows of a shell, so commands and events from any of them reach the
 * same registry and accounts.
 */
const hostOf = perShell((shell) => new ExtensionHost(shell));
/**
 * Kept per shell and not per window, so that further windows do not fetch the deny-list again.
 */
const isStarted = perShell(() => ({ once: false }));

/** Stops serving the files of the popup that the window shows. */
const popupsOf = perWindow((): { current: Unlisten | null } => ({ current: null }));

export const extensions: Capability = {
  name: 'extensions',
  start(shell) {
    const ends = hostOf.of(shell).start();
    return () => ends.dispose();
  },
  commands: {
    'ext-list': (context) => hostOf.of(context.shell).stateFor(context),
    'ext-action-click'(context, { bundleId }) {
      const extensions = hostOf.of(context.shell).accountOf(context)?.extensions;
      if (typeof bundleId !== 'string' || !extensions?.isEnabled(bundleId)) return { ok: false };
      // There is no page behind a click on the button, so the event carries no tab.
      extensions.emit(bundleId, 'action.clicked', { tab: null });
      return { ok: true };
    },
    'ext-icon'(context, { bundleId, path }) {
      const bundle = hostOf.of(context.shell).bundleFor(context, bundleId);
      return bundle && typeof path === 'string' ? iconOf(bundle, path) : null;
    },
    'ext-popup'(context, { bundleId, open }) {
      const bundle = hostOf.of(context.shell).bundleFor(context, bundleId);
      const popups = popupsOf.of(context);
      // Ends the previous popup's files first, whatever follows. A call without `open: true`
      // therefore just closes, and `ok` is true only if files are being served afterwards.
      popups.current?.();
      popups.current = open === true && bundle ? serveFiles(context.contentSession, bundle) : null;
      return { ok: popups.current !== null };
    },
    'ext-set-enabled': (context, { bundleId, enabled }) => ({
      ok: typeof bundleId === 'string' && hostOf.of(context.shell).setEnabled(context, bundleId, enabled === true),
    }),
    'ext-remove'(context, { bundleId }) {
      if (typeof bundleId !== 'string') return { ok: false };
      // Removing deletes the extension for all accounts, so a named profile may only turn it off
      // for itself.
      if (context.identity.kind === 'profile') return { ok: false, reason: 'profile-local-only' };
      hostOf.of(context.shell).remove(bundleId);
      return { ok: true };
    },
  },
  // Called for its effect: it builds the account and refreshes it before any command asks for it.
  windowOpened: (context) => void hostOf.of(context.shell).accountOf(context),
  state: (context) => ({ extensions: hostOf.of(context.shell).stateFor(context) }),
  firstLoad({ shell, isPrivate, identity }) {
    if (isPrivate) return;
    const host = hostOf.of(shell);
    // Background pages belong to the first account. The deny-list concerns everyone, so whichever
    // account loads a page first has it checked.
    if (identity.kind === 'default') host.startBackgrounds();
    const started = isStarted.of(shell);
    if (!started.once) void host.checkDenyList();
    started.once = true;
  },
  guestAttached(context, page) {
    followInjections(context, page);
    // The `tabs` operations are open only to background pages, which see the first account's tabs.
    // Pages of other accounts must stay out of that list.
    if (context.identity.kind === 'default') hostOf.of(context.shell).tabs.watch(page);
  },
  popupOpened: followInjections,
  refusesWindow({ send }, opener, { url, disposition }) {
    if (!isExtensionPopup(opener) || disposition === 'background-tab' || !/^(https?|quib-ext):/i.test(url))
      return false;
    send('vantle:new-tab', { url, background: false }); // a window of its own would be as small as the popup and close with it
    return true;
  },
  // The popup's files would otherwise stay served after its window is gone.
  windowClosed: (context) => popupsOf.of(context).current?.(),
};

function followInjections({ shell, isPrivate }: ShellWindowContext, page: Contents): void {
  if (!isPrivate) logInjections(page, hostOf.of(shell).registry);
}
