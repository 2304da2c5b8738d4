/**
 * Push messages of sites and apps for one account: its subscriptions, the connection that delivers the messages, and what happens with
 * each.
 */
import type { PushFrame } from '../../shared/push.ts';
import { ownSignIns } from '../accounts/index.ts';
import { keepBackground, setBackgroundEnabled } from '../background/index.ts';
import { deviceId } from '../base/device-id.ts';
import { ulog } from '../base/ulog.ts';
import type { Identity } from '../identities/index.ts';
import { accountDecision } from '../permissions/index.ts';
import { perIdentity, type Shell } from '../shell/index.ts';
import { AppNews } from './app-news.ts';
import { SiteNews } from './site-news.ts';
import { PushStream } from './stream.ts';
import { askGateway, leaveGateway, type Subscription, Subscriptions, subjectOf } from './subscriptions.ts';

export const pushesOf = perIdentity((identity, shell) => new AccountPushes(identity, shell));

export class AccountPushes {
  readonly #identity: Identity;
  readonly #shell: Shell;
  readonly #subscriptions: Subscriptions;
  readonly #stream: PushStream;
  readonly siteNews: SiteNews;
  readonly #appNews: AppNews;
  /** Subscriptions in progress. A site may request the same one from several pages at once. */
  readonly #asked = new Map<string, Promise<Subscription>>();
  #token = '';

  /** Not for private windows, which can't subscribe. */
  constructor(identity: Identity, shell: Shell) {
    this.#identity = identity;
    this.#shell = shell;
    this.#subscriptions = new Subscriptions(identity.root!);
    const url = new URL(shell.settings.pushStream);
    url.searchParams.set('device', this.#device());
    this.#stream = new PushStream(url.href, (frame) => this.#heard(frame));
    this.siteNews = new SiteNews(identity, shell, {
      of: ({ origin, scope }) => this.of(origin, scope),
      end: ({ origin, scope }) => void this.end((one) => one.origin === origin && one.scope === scope),
      mayTell: (origin) => this.#mayTell(origin),
    });
    this.#appNews = new AppNews(identity, shell);
    identity.ends.defer(() => this.#stream.stop());
  }

  /** Connects on startup if anything is waiting for pushes, so that no page has to be opened first. */
  async resume(): Promise<void> {
    if (this.#subscriptions.areHeard) await this.#connect(this.#subscriptions.areWanted);
  }

  /** Lets an app receive pushes without a subscription. Returns this device's name, even if nobody is signed in. */
  async register({ onlyWhileRunning = false } = {}): Promise<string> {
    const connected = this.#connect(!onlyWhileRunning);
    if (onlyWhileRunning) this.#subscriptions.isFollowed = true;
    else this.#subscriptions.isRegistered = true;
    await connected;
    const id = deviceId();
    ulog('push', 'registered', { device: id, stream: this.#stream.isOpen ? 'open' : 'not connected' });
    return id;
  }

  /** Called when a user signs in, or with an empty token when they sign out. */
  signedAnew(token: string): void {
    if (token === this.#token || !(this.#token || this.#subscriptions.areHeard)) return;
    if (token) return this.#use(token);
    this.#leave(this.#subscriptions.belongTo(''));
    this.#subscriptions.isRegistered = false;
    this.#subscriptions.isFollowed = false;
    this.#rest();
  }

  of(origin: string, scope: string): Subscription | null {
    return this.#subscriptions.of(origin, scope);
  }

  /** Returns the site's subscription, creating it if necessary. If there is one with a different key, rejects with the standard error. */
  async subscribe(origin: string, scope: string, applicationServerKey: string): Promise<Subscription> {
    await this.#connect();
    const key = `${origin} ${scope}`;
    while (this.#asked.has(key)) await this.#asked.get(key)?.catch(() => {});
    const known = this.of(origin, scope);
    if (known?.applicationServerKey === applicationServerKey) return known;
    if (known) throw new KeyChanged('There is a subscription with another applicationServerKey; end that one first.');
    const asked = this.#ask(origin, scope, applicationServerKey);
    this.#asked.set(key, asked);
    return asked.finally(() => {
      this.#asked.delete(key);
      if (!this.#subscriptions.areWanted) this.#rest(); // the subscription was refused, and nothing else needs the connection
    });
  }

  end(isOver: (subscription: Subscription) => boolean): boolean {
    const ended = this.#subscriptions.end(isOver);
    this.#leave(ended);
    if (ended.length > 0 && !this.#subscriptions.areWanted) this.#rest();
    return ended.length > 0;
  }

  /** Ends the subscriptions of sites that may no longer show notifications. */
  endRefused(): void {
    this.end(({ origin }) => !this.#mayTell(origin));
  }

  async #ask(origin: string, scope: string, applicationServerKey: string): Promise<Subscription> {
    const { pushGateway } = this.#shell.settings;
    const wish = { deviceToken: subjectOf(this.#token) || this.#device(), platform: 'desktop' as const };
    const address = await askGateway(pushGateway, this.#token, { ...wish, origin, applicationServerKey });
    const subscription = { ...address, origin, scope, applicationServerKey };
    this.#subscriptions.add(subscription);
    return subscription;
  }

  #leave(subscriptions: Subscription[]): void {
    void leaveGateway(this.#shell.settings.pushGateway, subscriptions, this.#token);
  }

  /** Closes the connection if nothing needs it anymore, and stops running in the background if nothing needs that. */
  #rest(): void {
    if (!this.#subscriptions.areHeard) {
      this.#token = '';
      this.#stream.stop();
    }
    if (this.#identity.kind === 'default') setBackgroundEnabled(this.#shell, false, 'pushes');
  }

  async #connect(goesOnAlone = true): Promise<void> {
    if (this.#identity.kind === 'default' && goesOnAlone) {
      if (this.#subscriptions.areWanted) keepBackground(this.#shell, 'pushes');
      else setBackgroundEnabled(this.#shell, true, 'pushes');
    }
    const token = await ownSignIns.of(this.#shell, this.#identity).token();
    if (this.#identity.closed.aborted) return;
    if (!token) ulog('push', 'not connecting: signed out (no auth token)', {}, 'warn');
    this.#use(token);
  }

  #use(token: string): void {
    this.#token = token;
    if (token) this.#subscriptions.belongTo(token); // before any push can arrive
    this.#stream.open(token);
  }

  /** This device's name for this account. It differs between accounts, since two of them may be signed in as the same user. */
  #device(): string {
    const { kind, id } = this.#identity;
    return kind === 'default' ? deviceId() : `${deviceId()}.${id}`;
  }

  #mayTell(origin: string): boolean {
    return accountDecision(this.#shell, this.#identity.accountId, origin, 'notifications') === 'allow';
  }

  #heard(frame: PushFrame): void {
    const subscription = frame.endpoint ? this.#subscriptions.at(frame.endpoint) : null;
    if (!frame.endpoint) this.#appNews.tell(frame, this.#shell.settings.serviceOrigin);
    else if (!subscription) ulog('push', 'dropped a message for a subscription that has ended');
    else if (!this.#mayTell(subscription.origin)) this.endRefused();
    else if (subscription.scope) this.siteNews.tell(subscription, frame);
    else this.#appNews.tell({ ...frame, appName: new URL(subscription.origin).host }, subscription.origin);
  }
}

export class KeyChanged extends Error {}
