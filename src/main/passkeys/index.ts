/** Passkeys for the user's own web apps: each account has its own, and a PIN for them. Private windows have none. */
import { join } from 'node:path';
import type { Contents } from '../../platform/index.ts';
import { PASSKEYS_ABORTED } from '../../shared/passkeys.ts';
import {
  type Capability,
  fields,
  type NativeCaller,
  type NativeChannels,
  perShell,
  type Shell,
  type ShellWindowContext,
} from '../shell/index.ts';
import { makeWebAuthn, type PasskeyRuntime } from './authenticator.ts';
import { pinIsSet, savePin } from './pin.ts';
import { changePin, promptPin } from './pin-window.ts';
import { createWishOf, getWishOf, text } from './requests.ts';
import { DefaultPasskeyStore, ProfilePasskeyStore } from './store.ts';
import { startSystemPasskeys } from './system-passkeys.ts';

const UNAVAILABLE = 'secure-storage-unavailable';

/** The first account's for the life of the process, another one's while it has a window: then it is locked again. */
const runtimes = perShell(() => new Map<string, PasskeyRuntime>());

/** What each page has asked for and not got yet. */
const waiting = new WeakMap<Contents, Set<AbortController>>();

export const passkeys: Capability = {
  name: 'passkeys',
  start(shell) {
    startSystemPasskeys(shell);
    const { channels, secrets } = shell.platform;
    const ends = [
      channels.handle('passkeys:available', 'guest', ({ contents: { window }, frame }) => {
        const context = window && shell.contextOf(window);
        return frame.top && secrets.available && context?.isPrivate === false;
      }),
      channels.listen(PASSKEYS_ABORTED, 'guest', ({ contents, frame }) => {
        if (frame.top) for (const request of waiting.get(contents) ?? []) request.abort();
      }),
    ];
    return () => {
      for (const end of ends) end();
    };
  },
  native: {
    'webauthn.create': (caller, payload) => within(caller, (webAuthn) => webAuthn.create(createWishOf(payload))),
    'webauthn.get': (caller, payload) => within(caller, (webAuthn) => webAuthn.get(getWishOf(payload))),
    'webauthn.list': (caller, payload) => within(caller, (webAuthn) => webAuthn.list(text(fields(payload).rpId))),
    'webauthn.delete': (caller, payload) =>
      within(caller, (webAuthn) => webAuthn.delete(text(fields(payload).credentialId))),
  } satisfies NativeChannels,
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
        if (!passkey) return { answer: { ok: true } }; // gone already
        return { names: [passkey.rpId, passkey.userName].filter(Boolean).join(' — ') };
      },
      confirmed(context, { credentialId }) {
        const removed = attempt(() => runtimeOf(context).store.remove(String(credentialId)));
        return removed === null ? { ok: false, reason: UNAVAILABLE } : { ok: true };
      },
    },
    async 'passkey-pin'(context) {
      const { store, pinFile } = runtimeOf(context);
      if (!store.available) return { ok: false, reason: UNAVAILABLE };
      const place = { openWindow: context.shell.platform.openWindow, parent: context.win };
      if (pinIsSet(pinFile)) return { ok: await changePin(pinFile, place) };
      const pin = await promptPin('create', '', place);
      if (pin !== null) await savePin(pin, pinFile);
      return { ok: pin !== null };
    },
  },
  identityClosed: ({ shell, localId, isProfile }) => void (isProfile && runtimes.of(shell).delete(localId)),
  releaseProfile: ({ id }, shell) => void runtimes.of(shell).delete(id),
};

function runtimeOf({ shell, localId, isProfile }: ShellWindowContext): PasskeyRuntime {
  const known = runtimes.of(shell);
  let runtime = known.get(localId);
  if (!runtime) {
    const { secrets } = shell.platform;
    const root = isProfile ? join(shell.dataRoot(localId), 'passkeys') : shell.userData;
    runtime = {
      ...(isProfile
        ? { store: new ProfilePasskeyStore(join(root, 'credentials.json'), secrets), pinFile: join(root, 'pin.json') }
        : {
            store: new DefaultPasskeyStore(join(root, 'webauthn-credentials.json'), secrets),
            pinFile: join(root, 'webauthn-pin.json'),
          }),
      verification: { unlockedUntil: 0 },
    };
    known.set(localId, runtime);
  }
  return runtime;
}

/** Lets the authenticator work for a page, and no longer than its document lives and wants it. */
async function within<Answer>(
  { context, page, origin }: NativeCaller,
  work: (webAuthn: ReturnType<typeof makeWebAuthn>) => Answer,
): Promise<Awaited<Answer>> {
  const { shell } = context;

  const left = new AbortController();
  using watched = new DisposableStack();
  const requests = waiting.get(page) ?? new Set();
  waiting.set(page, requests.add(left));
  watched.defer(() => requests.delete(left));
  watched.defer(page.on('destroyed', () => left.abort()));
  watched.defer(
    page.on('committed', ({ mainFrame, sameDocument }) => {
      if (mainFrame && !sameDocument) left.abort();
    }),
  );
  const place = { openWindow: shell.platform.openWindow, parent: page.window, signal: left.signal };
  const requester = {
    origin,
    signal: left.signal,
    async askForPin(mode: 'create' | 'enter', line: string) {
      await inSight(page, left.signal);

      return left.signal.aborted ? null : promptPin(mode, line, place);
    },
  };
  return await work(makeWebAuthn(requester, runtimeOf(context), { skipPin: skipsPin(shell) }));
}

/** Whoever is asked must see who asks. */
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

/** Null when the store is not to be had. */
function attempt<Value>(work: () => Value): Value | null {
  try {
    return work();
  } catch (error) {
    console.warn('[passkeys]', error);
    return null;
  }
}
