/** All extensions of the process: what their code says reaches here, and goes on to the account whose page it came from. */
import { join } from 'node:path';
import type { Sender } from '../../platform/index.ts';
import { EXTENSION_CALL, EXTENSION_PAGE_CALL, EXTENSION_RUN, extensionWorld } from '../../shared/extensions.ts';
import type { ExtensionListState } from '../../shared/records.ts';
import { trustedSource } from '../../shared/settings.ts';
import { http } from '../base/http.ts';
import type { Identity } from '../identities/index.ts';
import { fields, type Shell, type ShellWindowContext, tell } from '../shell/index.ts';
import { AccountExtensions } from './account.ts';
import { Background } from './background.ts';
import { ProfileExtensionState } from './grants.ts';
import { dispatch } from './operations.ts';
import { type Bundle, ExtensionRegistry } from './registry.ts';
import { Tabs } from './tabs.ts';

const DENY_LIST_PATH = '/ext/deny-list.json';
/**
 * `#callerOf` cuts this many characters off a world's name and takes the rest as the id. That
 * works only while `extensionWorld` puts the id at the end.
 */
const WORLD = extensionWorld('');

/**
 * `grants` is null for the first account, where the registry's own switch decides alone.
 */
type Account = { extensions: AccountExtensions; grants: ProfileExtensionState | null };

export class ExtensionHost {
  readonly registry: ExtensionRegistry;
  readonly #shell: Shell;
  readonly #background: Background;
  readonly tabs: Tabs;
  /**
   * Filled by `accountOf` when an account is first needed, and emptied when its identity ends.
   * Private windows never get an entry.
   */
  readonly #accounts = new Map<Identity, Account>();

  constructor(shell: Shell) {
    this.#shell = shell;
    this.registry = new ExtensionRegistry(join(shell.userData, 'extensions'));
    this.#background = new Background(shell, this.registry);
    this.tabs = new Tabs(shell);
    // Folders are separated by colons, and empty parts are dropped: "/a::/b" loads two folders.
    // One that fails is logged, and the others still load.
    for (const dir of shell.env.QUIB_EXT_LOAD?.split(':').filter(Boolean) ?? []) {
      try {
        const { id, name, version } = this.registry.load(dir).entry;
        console.log(`[ext] loaded unpacked ${name} ${version} (${id}) from ${dir}`);
      } catch (error) {
        console.error(`[ext] ${error}`);
      }
    }
  }

  /**
   * Handles calls from extension code. The engine identifies the caller: a content script by its world, a background page by its address.
   */
  start(): DisposableStack {
    // Disposal runs in reverse order: background pages and accounts end first, and the channels
    // are released after that.
    const ends = new DisposableStack();
    const { channels } = this.#shell.platform;
    ends.defer(
      channels.handle(EXTENSION_CALL, 'apart', (sender, op, payload) => {
        const { id, extensions } = this.#callerOf(sender);
        const caller = { page: sender.contents, url: sender.frame.url };
        return dispatch(extensions, id, op, payload, caller);
      }),
    );
    ends.defer(
      channels.handle(EXTENSION_RUN, 'apart', async (sender, indices) => {
        const { id, extensions } = this.#callerOf(sender);
        // Scripts run one after another in the order of `textsOf`, each awaited before the next. A
        // script that fails is logged and does not keep later ones from running.
        for (const text of extensions.textsOf(id, indices))
          await sender.apart!.run(text).catch((error) => console.error(`[ext] ${id}: ${error.message}`));
      }),
    );
    const isBackground = ({ contents, frame }: Sender) => this.#background.ownerOf(contents, frame.url) !== null;
    ends.defer(
      channels.handle(EXTENSION_PAGE_CALL, { pages: isBackground }, ({ contents, frame }, op, payload) => {
        // The `!` relies on `isBackground`, the condition for this channel, which asks `ownerOf`
        // the same question.
        const id = this.#background.ownerOf(contents, frame.url)!;
        // Only the default identity's account is given the `Background`, so a call from a
        // background page always belongs to that account.
        const account = this.#accounts.get(this.#shell.identities.default);
        if (!account?.extensions.isEnabled(id)) throw new Error('Extension is not turned on');
        const { requestId, response } = fields(payload);
        // An answer to a request that is waiting in `Background` has to be caught here. In
        // `dispatch`, the same operation would only be emitted as an event.
        if (op === 'runtime.reply') return this.#background.resolve(id, requestId, response);
        // The null page marks the caller as a background page, which opens the additional
        // operations to it.
        return dispatch(account.extensions, id, op, payload, { page: null, url: null });
      }),
    );
    ends.defer(() => {
      for (const { entry } of this.registry.all()) this.#background.stop(entry.id);
      for (const { extensions } of this.#accounts.values()) extensions.end();
    });
    return ends;
  }

  /**
   * Finds the account by the page's session and the extension by the world's name, so nothing in
   * the payload can choose either. Throws if the session has no account or if the extension is off
   * there. The wording of the second error depends on whether the account keeps its own grants.
   */
  #callerOf({ contents, apart }: Sender): { id: string; extensions: AccountExtensions } {
    const identity = this.#shell.identities.bySession(contents.session);
    const account = identity && this.#accounts.get(identity);
    if (!account) throw new Error('Extensions are unavailable in private windows');
    const id = apart!.world.slice(WORLD.length);
    if (account.extensions.isEnabled(id)) return { id, extensions: account.extensions };
    throw new Error(account.grants ? 'Extension is unavailable in this named profile' : 'Extension is not turned on');
  }

  /** Null for private windows, which have no extensions. */
  accountOf(context: ShellWindowContext): Account | null {
    if (context.isPrivate) return null;
    const { shell, identity } = context;
    const { session, root } = identity;
    // An account is built once and shared by the windows of its identity, so they see the same
    // switches, alarms and button state.
    const known = this.#accounts.get(identity);
    if (known) return known;
    const isFirst = identity.kind === 'default';
    const grants = isFirst ? null : new ProfileExtensionState(root!, this.registry);
    const extensions = new AccountExtensions({
      registry: this.registry,
      session,
      root: isFirst ? this.registry.root : join(root!, 'extensions'),
      // The registry is asked only if `grants` is null. A false from `grants` is not nullish, so
      // it stands even when the extension is on for the first account.
      isEnabled: (id) => grants?.isEnabled(id) ?? this.registry.get(id)?.entry.enabled === true,
      background: isFirst ? this.#background : null,
      tabs: this.tabs,
      isolated: trustedSource(shell.settings),
      changed: (state) => {
        // Sent to each window of the account, since a change made in one window has to show in the
        // others.
        for (const window of shell.windows.ofIdentity(identity.id))
          void tell(window, 'vantle:state', { extensions: state });
      },
    });
    const account = { extensions, grants };
    this.#accounts.set(identity, account);
    // Without this, the map would keep an ended account, and `accountOf` would hand it out again
    // for the same identity.
    identity.ends.defer(() => {
      this.#accounts.delete(identity);
      extensions.end();
    });
    extensions.refresh();
    return account;
  }

  /** Null for an extension that is not enabled in this window. */
  bundleFor(context: ShellWindowContext, id: unknown): Bundle | null {
    // The id comes from a command's payload and can be of any type. Anything but text gives null
    // before an account is looked up.
    const isOn = typeof id === 'string' && this.accountOf(context)?.extensions.isEnabled(id);
    return isOn ? this.registry.get(id) : null;
  }

  stateFor(context: ShellWindowContext): ExtensionListState {
    return this.accountOf(context)?.extensions.state() ?? { installed: [], states: {}, manifests: {} };
  }

  /** Starts all background pages. This can wait until the user sees the first page. */
  startBackgrounds(): void {
    for (const { entry } of this.registry.all()) void this.#background.start(entry.id).catch(() => {}); // already logged
  }

  /** False if the extension does not exist or is disabled for everyone. */
  setEnabled(context: ShellWindowContext, id: string, enabled: boolean): boolean {
    const account = this.accountOf(context);
    if (!account) return false;
    const { grants, extensions } = account;
    // In another account, only its own answer changes. The registry, the background page and the
    // other accounts stay as they are, so refreshing this one is enough.
    if (grants) {
      if (!grants.setEnabled(id, enabled)) return false;
      if (!enabled) extensions.forgetAction(id);
      extensions.refresh();
      return true;
    }
    // From here on it is the first account, whose switch is the registry's. It holds for everyone:
    // the background page starts or stops with it, and all accounts are refreshed, as their
    // `isEnabled` depends on it.
    this.registry.setEnabled(id, enabled);
    if (enabled)
      void this.#background.start(id).catch(() => {}); // already logged
    else this.#background.stop(id);
    this.#refreshAll();
    return true;
  }

  remove(id: string): void {
    // The page is stopped while the registry still knows the extension. Alarms are then cleared in
    // each open account, because every account keeps its own.
    this.#background.stop(id);
    this.registry.remove(id);
    for (const { extensions } of this.#accounts.values()) extensions.alarms.clearAll(id);
    this.#refreshAll();
  }

  /** Disables extensions that the extension site has withdrawn. The user can enable them again. */
  async checkDenyList(): Promise<void> {
    // Without extensions there is nothing to withdraw, so no request is made. A failed request or
    // an error status leaves everything as it is.
    if (this.registry.all().length === 0) return;
    const reply = await http(this.#shell.settings.extensionSite + DENY_LIST_PATH).catch(() => null);
    if (!reply?.ok) return;
    this.applyDenyList(reply.json());
  }

  applyDenyList(list: unknown): void {
    let hits = 0;
    // Anything but an array counts as an empty list.
    for (const { bundleId, reason } of Array.isArray(list) ? list.map(fields) : []) {
      const bundle = typeof bundleId === 'string' ? this.registry.get(bundleId) : null;
      // Passes over unknown ids and extensions that are already off, so a list that names the same
      // id twice logs and counts it once.
      if (!bundle?.entry.enabled) continue;
      const { id, name, version } = bundle.entry;
      this.registry.setEnabled(id, false);
      console.error(`[ext] ${name} ${version} disabled by the deny-list: ${reason}`);
      this.#background.stop(id);
      hits++;
    }
    // One refresh after the loop covers all hits. With three withdrawn extensions, each account
    // refreshes once, not three times.
    if (hits > 0) this.#refreshAll();
  }

  #refreshAll(): void {
    for (const { extensions } of this.#accounts.values()) extensions.refresh();
  }
}
