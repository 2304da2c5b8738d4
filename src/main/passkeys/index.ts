/** Passkeys for the user's own web apps: each account has its own, and a PIN for them. Private windows have none. */
import { join } from 'node:path';
import type { Contents, PageAccess } from '../../platform/index.ts';
import { PASSKEYS_ABORTED } from '../../shared/passkeys.ts';
import { isTrustedOrigin } from '../../shared/settings.ts';
import { asksUntil, type PageCaller } from '../calls/index.ts';
import type { Identity } from '../identities/index.ts';
import { type Capability, perIdentity, type Shell, type ShellWindowContext } from '../shell/index.ts';
import { makeWebAuthn, type PasskeyRuntime } from './authenticator.ts';
import { pinGuards, pinIsSet, savePin, UV_UNLOCK_MS } from './pin.ts';
import { changePin, promptPin } from './pin-window.ts';
import { DefaultPasskeyStore, ProfilePasskeyStore } from './store.ts';
import { startSystemPasskeys } from './system-passkeys.ts';

export type { DefaultPasskeyStore, PasskeyExport } from './store.ts';

const UNAVAILABLE = 'secure-storage-unavailable';

/**
 * Each account's passkeys. For the first account, how long they stay unlocked is remembered until the program quits; for others, only until
 * the account closes.
 */
const runtimes = perIdentity((identity, { platform: { secrets }, userData }): PasskeyRuntime => {
  const isFirst = identity.kind === 'default';
  const root = isFirst ? userData : join(identity.root!, 'passkeys');
  return {
    ...(isFirst
      ? {
          store: new DefaultPasskeyStore(join(root, 'webauthn-credentials.json'), secrets),
          pinFile: join(root, 'webauthn-pin.json'),
        }
      : { store: new ProfilePasskeyStore(join(root, 'credentials.json'), secrets), pinFile: join(root, 'pin.json') }),
    verification: { unlockedUntil: 0 },
  };
});

/** Each page's pending requests. */
const waiting = new WeakMap<Contents, Set<AbortController>>();

export const passkeys: Capability = {
  name: 'passkeys',
  start(shell) {
    startSystemPasskeys(shell);
    const { channels, secrets } = shell.platform;
    const ownApps: PageAccess = { pages: ({ frame }) => isTrustedOrigin(frame.origin, shell.settings) };
    const ends = [
      channels.handle('passkeys:available', ownApps, ({ contents: { window }, frame }) => {
        const context = window && shell.contextOf(window);
        return frame.top && secrets.available && context?.isPrivate === false;
      }),
      channels.listen(PASSKEYS_ABORTED, ownApps, ({ contents, frame }) => {
        if (frame.top) for (const request of waiting.get(contents) ?? []) request.abort();
      }),
    ];
    return () => {
      for (const end of ends) end();
    };
  },
  calls: {
    'webauthn.create': (caller, { pubKeyCredParams, ...wish }, shell) =>
      within(shell, caller, (webAuthn) =>
        webAuthn.create({ ...wish, algorithms: pubKeyCredParams.map(({ alg }) => alg) }),
      ),
    'webauthn.get': (caller, wish, shell) => within(shell, caller, (webAuthn) => webAuthn.get(wish)),
    'webauthn.list': (caller, { rpId }, shell) => within(shell, caller, (webAuthn) => webAuthn.list(rpId)),
    'webauthn.delete': (caller, { credentialId }, shell) =>
      within(shell, caller, (webAuthn) => webAuthn.delete(credentialId)),
  },
  commands: {
    'passkey-list'(context) {
      const { store, pinFile } = runtimeOf(context);
      const passkeys = store.available ? attempt(() => store.listAllMeta()) : null;
      return passkeys
        ? { passkeys, available: true, pin: pinIsSet(pinFile) }
        : { passkeys: [], available: false, reason: UNAVAILABLE };
    },
    'passkey-delete': {
      question(context, { credentialId }) {
        const all = attempt(() => runtimeOf(context).store.listAllMeta());
        if (!all) return { answer: { ok: false, reason: UNAVAILABLE } };
        const passkey = all.find((one) => one.credentialId === credentialId);
        if (!passkey) return { answer: { ok: true } }; // the passkey is already gone
        return { names: [passkey.rpId, passkey.userName].filter(Boolean).join(' — ') };
      },
      confirmed(context, { credentialId }) {
        const removed = attempt(() => runtimeOf(context).store.remove(String(credentialId)));
        return removed === null ? { ok: false, reason: UNAVAILABLE } : { ok: true };
      },
    },
    async 'passkey-pin'(context) {
      const runtime = runtimeOf(context);
      const { store, pinFile, verification } = runtime;
      const isGuarding = store.available ? attempt(() => pinGuards(runtime)) : null;
      if (isGuarding === null) return { ok: false, reason: UNAVAILABLE };
      const place = { openWindow: context.shell.platform.openWindow, parent: context.win };
      if (isGuarding) return { ok: await changePin(pinFile, place) };
      const pin = await promptPin('create', '', place);
      if (pin === null) return { ok: false };
      await savePin(pin, pinFile);
      verification.unlockedUntil = Date.now() + UV_UNLOCK_MS; // so that the first passkey does not ask for the PIN again
      return { ok: true };
    },
  },
};

/** The passkeys shared with the user's other devices. Null for every account but the first: their passkeys stay on this device. */
export function sharedPasskeys(shell: Shell, identity: Identity): DefaultPasskeyStore | null {
  const { store } = runtimes.of(shell, identity);
  return store instanceof DefaultPasskeyStore ? store : null;
}

const runtimeOf = ({ shell, identity }: ShellWindowContext): PasskeyRuntime => runtimes.of(shell, identity);

/** Runs the authenticator for a page, but only while the document exists and wants it. */
async function within<Answer>(
  shell: Shell,
  caller: PageCaller,
  work: (webAuthn: ReturnType<typeof makeWebAuthn>) => Answer,
): Promise<Awaited<Answer>> {
  const { identity, page, origin } = caller;
  const given = new AbortController();
  using watched = new DisposableStack();
  const requests = waiting.get(page) ?? new Set();
  waiting.set(page, requests.add(given));
  watched.defer(() => requests.delete(given));
  const signal = AbortSignal.any([asksUntil(caller), given.signal]);
  const place = { openWindow: shell.platform.openWindow, parent: page.window, signal };
  const requester = {
    origin,
    signal,
    async askForPin(mode: 'create' | 'enter', line: string) {
      await readyToAnswer(page, signal, shell);
      return signal.aborted ? null : promptPin(mode, line, place);
    },
  };
  return await work(makeWebAuthn(requester, runtimes.of(shell, identity), { skipPin: skipsPin(shell) }));
}

/** The dialog takes the focus, so wait for a pause in typing. By then, the user may have switched tabs. */
async function readyToAnswer(page: Contents, signal: AbortSignal, { platform }: Shell): Promise<void> {
  while (!signal.aborted) {
    await inSight(page, signal);
    const pause = platform.windows.untilPause();
    if (!pause) return;
    await pause;
  }
}

/** Resolves when the page is visible: the user must see who is asking. */
function inSight(page: Contents, signal: AbortSignal): Promise<void> {
  if (page.shown || page.kind === 'popup') return Promise.resolve();
  return new Promise((resolve) => {
    const off = page.on('shown', (isShown) => {
      if (!isShown) return;
      off();
      resolve();
    });
    signal.addEventListener('abort', () => {
      off();
      resolve();
    });
  });
}

const skipsPin = ({ development, env }: Shell): boolean => development && env.QUIB_WEBAUTHN_AUTO_UV === '1';

/** Null if the store is unavailable. */
function attempt<Value>(work: () => Value): Value | null {
  try {
    return work();
  } catch (error) {
    console.warn('[passkeys]', error);
    return null;
  }
}
