/** Follows the downloads of all windows: the identity's list, its one notice, and what the user does with a file. */
import { join } from 'node:path';
import type { DownloadItem, DownloadProblem, Session } from '../../platform/index.ts';
import type { DownloadRecord, Toast } from '../../shared/records.ts';
import { downloadsPath } from '../base/paths.ts';
import { type Shell, type ShellWindowContext, tell } from '../shell/index.ts';
import { DOWNLOADS_TOAST_ID, downloadsToast } from '../notices/index.ts';
import { IdentityDownloads } from './identity-downloads.ts';
import { ProfileDownloadHistory } from './profile-history.ts';

type Attachment = { profile: string | undefined; stop(): void; active: Set<DownloadItem> };

const REASONS: Record<DownloadProblem, string> = {
  connection: 'The connection broke off. Start it again from its page.',
  'no-room': 'There is no room left on the disk.',
  folder: 'It cannot be written to the folder for downloads.',
  engine: 'It ended with the pages. Start it again from its page.',
};

/** Between two pictures of the progress: each takes the whole list to every window. */
const PROGRESS_MS = 250;

export class Downloads {
  readonly #shell: Shell;
  readonly #records = new IdentityDownloads();
  readonly #sessions = new Map<Session, Attachment>();
  readonly #histories = new Map<string, ProfileDownloadHistory>();
  /** Identities whose windows have yet to hear how far their downloads are. */
  readonly #behind = new Set<string | undefined>();

  constructor(shell: Shell) {
    this.#shell = shell;
  }

  /** For each new window. */
  attach(session: Session, profile?: { id: string; root: string }): void {
    if (profile && !this.#histories.has(profile.id)) {
      const history = new ProfileDownloadHistory(join(profile.root, 'download-history.json'), downloadsPath());
      this.#histories.set(profile.id, history);
      this.#records.restoreProfile(profile.id, history.load());
    }
    const attachment = this.#sessions.get(session);
    if (attachment && attachment.profile !== profile?.id)
      throw new Error('Download session already belongs to another identity.');
    if (!attachment) {
      const active = new Set<DownloadItem>();
      this.#sessions.set(session, {
        profile: profile?.id,
        active,
        stop: session.onDownload((item) => this.#begin(item, profile?.id, active)),
      });
    }
  }

  release(profile: string, session: Session): void {
    const attachment = this.#sessions.get(session);
    if (attachment && attachment.profile !== profile)
      throw new Error('Download session belongs to a different identity.');
    attachment?.stop();
    for (const item of attachment?.active ?? []) item.cancel();
    this.#sessions.delete(session);
    this.#histories.delete(profile);
    this.#records.releaseProfile(profile);
  }

  newestFirst(profile: string | undefined): DownloadRecord[] {
    return this.#records.list(profile).reverse();
  }

  /** Always the path of our own record: the chrome page cannot name a file. */
  pathOf({ profileState }: ShellWindowContext, id: unknown): string | undefined {
    return this.#records.find(profileState?.id, id)?.path;
  }

  async act(context: ShellWindowContext, action: string, id: unknown): Promise<null> {
    const { system } = this.#shell.platform;
    const profile = context.profileState?.id;
    const path = this.pathOf(context, id);
    if (action === 'open' && path) {
      const problem = await system.openPath(path);
      if (problem)
        this.#say(profile, {
          id: 'download-open-failed',
          kind: 'info',
          title: "The file can't be opened",
          meta: problem,
          lifetime: 'auto',
        });
    }
    if (action === 'showInFolder' && path) await system.revealInFolder(path);
    if (action === 'openFolder') await system.openPath(downloadsPath());
    if (action === 'clear') this.#records.clearFinished(profile);
    if (action === 'dismiss') {
      this.#records.dismiss(profile);
      this.#shell.windows.sendToPrimary(profile, 'vantle:toast-dismiss', { id: DOWNLOADS_TOAST_ID });
    }
    if (action === 'seen') this.#records.markSeen(profile);
    if (action === 'clear' || action === 'dismiss') this.#changed(profile, { save: true });
    return null;
  }

  #begin(item: DownloadItem, profile: string | undefined, active: Set<DownloadItem>): void {
    if (item.cancelled) return;
    const { windows } = this.#shell;
    const owner = profile
      ? windows.identityOf(item.contents?.window ?? null)?.profileId === profile
      : windows.primary() !== null;
    if (!owner) return item.cancel();
    // The file never replaces another one: its final name is known when it is complete.
    item.savePath ||= join(downloadsPath(), cleanName(item.suggestedName));
    const { id } = this.#records.start(profile, {
      name: cleanName(item.suggestedName),
      path: item.savePath,
      total: item.total,
    });
    active.add(item);
    const follow = (state: DownloadRecord['state']) => {
      const { savePath: path, received, total, problem } = item;
      this.#records.update(profile, id, { path, received, total, state, ...(problem && { reason: REASONS[problem] }) });
      if (state === 'progressing') this.#tellSoon(profile);
      else this.#changed(profile, { save: true });
    };
    item.on('updated', ({ state }) => follow(state === 'interrupted' ? 'failed' : 'progressing'));
    item.on('done', ({ state }) => {
      active.delete(item);
      follow(state === 'interrupted' ? 'failed' : state);
    });
    this.#changed(profile);
  }

  #changed(profile: string | undefined, { save = false } = {}): void {
    if (save && profile) this.#histories.get(profile)?.save(this.#records.list(profile));
    this.tell(profile);
  }

  #tellSoon(profile: string | undefined): void {
    if (this.#behind.has(profile)) return;
    this.#behind.add(profile);
    setTimeout(() => this.#behind.has(profile) && this.tell(profile), PROGRESS_MS).unref();
  }

  /** The list goes to every window of the identity, the notice to its first one. */
  tell(profile: string | undefined): void {
    this.#behind.delete(profile);
    const list = this.newestFirst(profile);
    for (const window of this.#shell.windows.ofIdentity(profile)) tell(window, 'vantle:downloads', list);
    const toast = downloadsToast(this.#records.news(profile));
    if (toast) this.#say(profile, toast);
    else this.#shell.windows.sendToPrimary(profile, 'vantle:toast-dismiss', { id: DOWNLOADS_TOAST_ID });
  }

  #say(profile: string | undefined, toast: Toast): void {
    this.#shell.windows.sendToPrimary(profile, 'vantle:toast', toast);
  }
}

const cleanName = (name: string): string => name.replace(/[/\\\p{Cc}]/gu, '_').replace(/^\.+/, '') || 'download';
