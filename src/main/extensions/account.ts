/** The extensions of one account: which run in its pages, what they have stored, their alarms, and how their buttons look. */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Contents, Session, Unlisten } from '../../platform/index.ts';
import { type ContentScript, EXTENSION_EVENT, extensionOrigin, extensionWorld } from '../../shared/extensions.ts';
import type { ExtensionActionState, ExtensionListState } from '../../shared/records.ts';
import { Alarms } from './alarms.ts';
import type { Background } from './background.ts';
import { serveFiles } from './files.ts';
import { anySource } from './match-pattern.ts';
import { type Bundle, type ExtensionRegistry, factsOf } from './registry.ts';
import { startCode } from './start-code.ts';
import { localArea, StorageArea } from './storage.ts';
import type { Tabs } from './tabs.ts';

/**
 * The base for an extension's first patch in setAction, so a stored state has a value for each
 * field.
 */
const DEFAULT_ACTION: ExtensionActionState = { badgeText: '', badgeColor: null, title: null, icon: null, popup: null };

export type AccountParts = {
  registry: ExtensionRegistry;
  session: Session;
  /** The folder for the data of the account's extensions. */
  root: string;
  isEnabled(id: string): boolean;
  /** The background pages; only the first account has them. */
  background: Background | null;
  tabs: Tabs;
  changed(state: ExtensionListState): void;
  /**
   * Regular expression source for pages that extensions may not touch: the user's own apps, since an extension in them would have their
   * rights.
   */
  isolated: string;
};

export class AccountExtensions {
  readonly session: Session;
  readonly tabs: Tabs;
  /**
   * Goes through emit, so an alarm of an extension that has since been disabled reaches nobody.
   */
  readonly alarms = new Alarms((bundleId, alarm) => this.emit(bundleId, 'alarms.fired', { alarm }));
  readonly #parts: AccountParts;
  /**
   * Filled on first use and then shared, so that all callers for one extension work on the same
   * two areas.
   */
  readonly #areas = new Map<string, { local: StorageArea; session: StorageArea }>();
  /**
   * Holds what closes the local storage areas; run once, by end().
   */
  readonly #ends = new DisposableStack();
  readonly #actions = new Map<string, ExtensionActionState>();
  /**
   * What is registered in the session for each extension, with the way to undo it. The outer index
   * of `texts` is the index in the manifest's content_scripts, and stays empty if there are none
   * or they could not be read.
   */
  readonly #laid = new Map<string, { remove: Unlisten; texts: string[][] }>();

  constructor(parts: AccountParts) {
    this.#parts = parts;
    this.session = parts.session;
    this.tabs = parts.tabs;
  }

  isEnabled(id: string): boolean {
    return this.#parts.isEnabled(id);
  }

  /** Makes newly loaded pages run exactly the enabled extensions. */
  refresh(): void {
    const { registry, changed } = this.#parts;
    const enabled = registry.all().filter(({ entry }) => this.isEnabled(entry.id));
    // Deleting from a Map while looping over it is allowed. Extensions that stay enabled keep
    // their registration, and the loop below skips them, so calling this repeatedly does not add a
    // script twice.
    for (const [id, { remove }] of this.#laid) {
      if (enabled.some(({ entry }) => entry.id === id)) continue;
      remove();
      this.#laid.delete(id);
    }
    for (const bundle of enabled) if (!this.#laid.has(bundle.entry.id)) this.#lay(bundle);
    changed(this.state());
  }

  /** Called when the last window has closed. Stored data is kept. */
  rest(): void {
    this.alarms.end();
    this.#actions.clear();
  }

  /**
   * Undoes the registrations in the session as well, and closes the local storage areas last.
   */
  end(): void {
    this.rest();
    for (const { remove } of this.#laid.values()) remove();
    this.#laid.clear();
    this.#ends.dispose();
  }

  #lay(bundle: Bundle): void {
    const { entry, manifest } = bundle;
    const ends = new DisposableStack();
    // The extension's own pages also open in tabs, as its settings do.
    const pages = [
      `^${extensionOrigin(entry.id)}/`,
      anySource(manifest.web_accessible_resources.flatMap(({ matches }) => matches)),
    ];
    // Comes before the check for content scripts, because an extension without any still needs its
    // files served.
    ends.defer(serveFiles(this.session, bundle, { pages: new RegExp(pages.join('|'), 's') }));
    const laid = { remove: () => ends.dispose(), texts: [] as string[][] };
    // Recorded before the scripts are read, so that refresh() and end() can undo the file serving
    // even if reading fails below.
    this.#laid.set(entry.id, laid);
    if (manifest.content_scripts.length === 0) return;
    let texts: string[][];
    // Reads all scripts before registering any: one unreadable file keeps the extension out of all
    // pages, while its files are still served.
    try {
      texts = manifest.content_scripts.map(({ js }) => js.map((path) => readFileSync(join(entry.dir, path), 'utf8')));
    } catch (error) {
      return console.error(`[ext] ${entry.name}: cannot read its scripts, so it will not run in any page:`, error);
    }
    // The negative lookahead comes before the manifest's own patterns, so even a pattern for all
    // addresses does not take in the isolated pages.
    const scripts = manifest.content_scripts.map(
      ({ matches, all_frames, run_at }): ContentScript => ({
        match: `(?!${this.#parts.isolated})(?:${anySource(matches)})`,
        allFrames: all_frames,
        runAt: run_at,
      }),
    );
    // `(?!)` matches nothing. Without it, an empty list would give an empty expression, which
    // matches every address: an extension with no all_frames script would then run in all frames.
    const anywhere = (wanted: ContentScript[]) => new RegExp(wanted.map(({ match }) => match).join('|') || '(?!)', 's');
    // Only document_start scripts are put into the code up front. The others add an empty string
    // here, and textsOf hands out their source by index, so the indices must stay those of the
    // manifest.
    const code = scripts.map(({ runAt }, index) => (runAt === 'document_start' ? startCode(index, texts[index]!) : ''));
    laid.texts = texts;
    const remove = this.session.addScript('extension', [factsOf(bundle), scripts], {
      world: { name: extensionWorld(entry.id), code: code.join('') },
      match: anywhere(scripts),
      frames: anywhere(scripts.filter(({ allFrames }) => allFrames)),
    });
    // The stack is undone in reverse order, so the script is removed before the files stop being
    // served.
    ends.defer(remove);
  }

  /** The source of the content scripts with these indices, file by file. */
  textsOf(id: string, indices: unknown): string[] {
    // The indices arrive unchecked: anything but an array gives an empty list, as does an
    // extension that is not laid, and an index without a script is skipped.
    const texts = this.#laid.get(id)?.texts;
    return texts && Array.isArray(indices) ? indices.flatMap((index) => texts[index] ?? []) : [];
  }

  storage(bundleId: string, area: unknown): StorageArea {
    // After this check `area` can only be one of the two keys of the stored pair, which makes the
    // lookup at the end valid.
    if (area !== 'local' && area !== 'session') throw new Error(`unknown storage area: ${area}`);
    let areas = this.#areas.get(bundleId);
    if (!areas) {
      const local = localArea(this.#parts.root, bundleId);
      this.#ends.defer(local.end);
      this.#areas.set(bundleId, (areas = { local: local.area, session: new StorageArea() }));
    }
    return areas[area];
  }

  /** Notifies all content scripts of the extension, and its background page if that is running. */
  emit(bundleId: string, event: string, payload: unknown): void {
    if (!this.isEnabled(bundleId)) return;
    for (const page of this.session.contents())
      if (isVisited(page)) page.sendApart(extensionWorld(bundleId), EXTENSION_EVENT, event, payload);
    // post() does not start a background page, so one that is not running misses the event.
    this.#parts.background?.post(bundleId, event, payload);
  }

  async toBackground(bundleId: string, message: unknown, sender: unknown): Promise<unknown> {
    const { background } = this.#parts;
    // Inside an async method, so the caller sees a rejected promise and not a thrown error.
    if (!background) throw new Error('background pages are unavailable in named profiles');
    return background.deliver(bundleId, message, sender);
  }

  setAction(bundleId: string, patch: Partial<ExtensionActionState>): void {
    // Lays the patch over what was set before: after a title, a patch with only badgeText '3'
    // keeps that title.
    this.#actions.set(bundleId, { ...(this.#actions.get(bundleId) ?? DEFAULT_ACTION), ...patch });
    this.#parts.changed(this.state());
  }

  /**
   * Does not announce the change itself; the next state() leaves the entry out.
   */
  forgetAction(bundleId: string): void {
    this.#actions.delete(bundleId);
  }

  state(): ExtensionListState {
    const bundles = this.#parts.registry.all();
    // An account without background pages is a named profile, and shows each extension's origin as
    // `profile-local`.
    const isLocal = !this.#parts.background;
    return {
      installed: bundles.map(({ entry: { id, name, version, origin } }) => ({
        id,
        name,
        enabled: this.isEnabled(id),
        version,
        origin: isLocal ? 'profile-local' : origin,
      })),
      states: Object.fromEntries(this.#actions),
      manifests: Object.fromEntries(
        bundles.map(({ entry, manifest: { action, background, permissions, host_permissions, content_scripts } }) => [
          entry.id,
          {
            defaultTitle: action?.default_title ?? null,
            defaultIcon: action?.default_icon ?? null,
            defaultPopup: action?.default_popup ?? null,
            permissions,
            host_permissions,
            content_matches: content_scripts.flatMap(({ matches }) => matches),
            reachesTabs: background !== null && !isLocal,
          },
        ]),
      ),
    };
  }
}

const isVisited = ({ kind }: Contents): boolean => kind === 'guest' || kind === 'popup';
