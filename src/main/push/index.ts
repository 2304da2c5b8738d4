/** Web push: sites subscribe, and their messages arrive even when none of their pages is open. */
import type { Sender } from '../../platform/index.ts';
import type { AppSubscription } from '../../shared/calls/apps/push.ts';
import { isSecure } from '../../shared/settings.ts';
import { PAGE_PUSH, type PagePushAnswer } from '../../shared/page-push.ts';
import { ownSignIns, readAuthToken } from '../accounts/index.ts';
import { ulog } from '../base/ulog.ts';
import type { Caller } from '../calls/index.ts';
import type { Identity } from '../identities/index.ts';
import { askPermission, onSiteDecisions, permissionState } from '../permissions/index.ts';
import { type Capability, fields, type Shell } from '../shell/index.ts';
import { KeyChanged, pushesOf } from './account.ts';
import { leaveGateway, type Subscription, Subscriptions } from './subscriptions.ts';

/** Pushes wait this long on startup, where other work is more urgent. */
const LATER_MS = 1500;
const LONGEST_KEY = 200;

export const push: Capability = {
  name: 'push',
  start(shell) {
    onSiteDecisions(shell, (accountId) => {
      const identity = shell.identities.byId(accountId);
      if (identity) pushesOf.known(identity)?.endRefused();
    });
    return shell.platform.channels.handle(PAGE_PUSH, { pages: 'all' }, (sender, wish) =>
      answer(shell, sender, fields(wish)),
    );
  },
  identityOpened(identity, shell) {
    if (identity.kind === 'private') return;
    const timer = setTimeout(() => void pushesOf.of(shell, identity).resume().catch(notResumed), LATER_MS).unref();
    identity.ends.defer(() => clearTimeout(timer));
    ownSignIns.of(shell, identity).on('changed', (token) => pushesOf.known(identity)?.signedAnew(token));
  },
  async releaseProfile({ root, session }, shell) {
    const left = new Subscriptions(root).all();
    if (left.length > 0)
      void leaveGateway(shell.settings.pushGateway, left, await readAuthToken(session.cookies, shell.settings));
  },
  calls: {
    async 'push.register'(caller, wish, shell) {
      const token = await pushesOf.of(shell, caller.identity).register(wish);
      caller.tell('push.token', { token });
      return { token };
    },
    'push.subscribe': async (caller, { applicationServerKey }, shell) =>
      toApp(await pushesOf.of(shell, caller.identity).subscribe(caller.origin, '', applicationServerKey)),
    'push.getSubscription': (caller, _, shell) => {
      const known = pushesOf.of(shell, caller.identity).of(caller.origin, '');
      return known && toApp(known);
    },
    'push.unsubscribe': (caller, _, shell) => void endPushes(shell, caller.identity, ofApp(caller)),
  },
};

/** Ends the subscriptions of sites whose data is cleared, since their workers are removed with it. */
export function endPushes(shell: Shell, identity: Identity, isOver: (subscription: Subscription) => boolean): boolean {
  return identity.kind !== 'private' && pushesOf.of(shell, identity).end(isOver);
}

const ofApp =
  ({ origin }: Caller) =>
  (one: Subscription) =>
    one.origin === origin && one.scope === '';
const toApp = ({ endpoint, keys }: Subscription): AppSubscription => ({ endpoint, ...keys });
const notPrepared = (error: unknown) => ulog('push', 'could not reach a worker', { error: String(error) }, 'warn');
const notResumed = (error: unknown) => ulog('push', 'not connected', { error: String(error) }, 'warn');

/** Answers a page, which may be untrusted. Refusals use the standard error names. */
async function answer(
  shell: Shell,
  { contents: page, frame, document: { gone } }: Sender,
  { op, scope, key, note, id }: Record<string, unknown>,
): Promise<PagePushAnswer> {
  const owner = page.window && shell.contextOf(page.window);
  const { origin, url } = frame;
  const isOwn = typeof scope === 'string' && URL.parse(scope)?.origin === origin && isSecure(url);
  const nothing = { subscription: null };
  if (!owner || !frame.top || !isOwn || owner.isPrivate)
    return op === 'subscribe' || op === 'show' ? refusal('notifications not granted') : nothing;
  const pushes = pushesOf.of(shell, owner.identity);
  const site = { origin, scope };
  const state = permissionState(owner, 'notifications', url);
  switch (op) {
    case 'getSubscription':
      return { subscription: pushes.of(origin, scope) };
    case 'unsubscribe':
      pushes.end((one) => one.origin === origin && one.scope === scope);
      return nothing;
    case 'shown':
      return { notes: pushes.siteNews.notesOf(site) };
    case 'prepare':
      if (state === 'allow') await pushes.siteNews.prepare(site).catch(notPrepared);
      return nothing;
    case 'hide':
      pushes.siteNews.hide(site, id);
      return nothing;
    case 'show':
      if (state !== 'allow') return refusal('notifications not granted');
      pushes.siteNews.show(site, note);
      return nothing;
    case 'subscribe':
      if (state === 'block') return refusal('notifications blocked');
      if (!(await askPermission(owner, page, 'notifications', url, gone))) return refusal('notifications not granted');
      try {
        return { subscription: await pushes.subscribe(origin, scope, String(key ?? '').slice(0, LONGEST_KEY)) };
      } catch (error) {
        const name = error instanceof KeyChanged ? 'InvalidStateError' : 'AbortError';
        return { name, message: (error as Error).message };
      }
    default:
      return { name: 'NotSupportedError', message: 'unsupported push op' };
  }
}

const refusal = (message: string): PagePushAnswer => ({ name: 'NotAllowedError', message });
