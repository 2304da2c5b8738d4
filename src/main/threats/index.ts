/**
 * Blocks pages that are known to be harmful. The windows block requests themselves, with the rules that they are given here. This
 * process follows where pages go, and shows the warning over the tab.
 */
import type { Contents, Session } from '../../platform/index.ts';
import type { Unlisten } from '../../platform/events.ts';
import type { ThreatReputationStatus } from '../../shared/bridge/threats.ts';
import { type AssessThreat, threatAssessor, type ThreatRule, type ThreatVerdict } from '../../shared/threats.ts';
import { postReport } from '../feedback/index.ts';
import { bringToFront, type Capability, perShell, type Shell, type ShellWindowContext, tell } from '../shell/index.ts';
import { ThreatReportRegistry } from './reports.ts';
import { fileStorage, ThreatReputationProvider } from './reputation.ts';

const REFRESH_MS = 6 * 60 * 60 * 1000;

const guards = perShell((shell) => new ThreatGuard(shell));

export const threats: Capability = {
  name: 'threats',
  isGuard: true,
  start: (shell) => guards.of(shell).start(),
  commands: {
    'threat-policy': ({ shell }) => ({ status: guards.of(shell).status }),
    'threat-warning'(context, { url, webContentsId }) {
      const guard = guards.of(context.shell);
      const verdict = typeof url === 'string' ? guard.assess(url) : null;
      const guest = verdict && context.ownedGuest(webContentsId, 'threat-warning');
      if (guest) guard.record(context, guest, verdict!); // the window reported this itself, so it isn't told again
      return { blocked: verdict !== null, verdict };
    },
    'threat-report-dismiss'(context, { webContentsId }) {
      const guest = context.ownedGuest(webContentsId, 'threat-report-dismiss');
      if (guest) guards.of(context.shell).reports.dismiss(guest.id, context.shellContentsId);
      return { ok: guest !== null };
    },
    'threat-report-mistake': openReport,
    'threat-report-send': (context, { token, message }) => sendReport(context, token, message),
  },
  firstLoad: ({ shell }) => guards.of(shell).keepCurrent(),
  identityOpened: ({ session, ends }, shell) => void ends.defer(guards.of(shell).judgeDownloads(session)),
  storageOpened: ({ session, identity }, shell) => void identity.ends.defer(guards.of(shell).judgeDownloads(session)),
  guestAttached: (context, guest) => guards.of(context.shell).follow(context, guest),
  refusesWindow(context, opener, { url }) {
    const guard = guards.of(context.shell);
    const verdict = guard.assess(url);
    if (verdict) guard.block(context, opener, { url, verdict, opened: false });
    return verdict !== null;
  },
  popupOpened: (context, popup, _opener, tab) => guards.of(context.shell).follow(context, popup, tab),
};

class ThreatGuard {
  assess: AssessThreat = threatAssessor([]);
  readonly reports = new ThreatReportRegistry();
  readonly #shell: Shell;
  readonly #list: ThreatReputationProvider;
  #rules: readonly ThreatRule[] | null = null;
  #unfilter: Unlisten = () => {};
  #refreshing: NodeJS.Timeout | null = null;

  constructor(shell: Shell) {
    this.#shell = shell;
    const { settings, userData } = shell;
    this.#list = new ThreatReputationProvider({
      endpoint: settings.threatListUrl,
      publicKey: settings.threatListPublicKey,
      storage: fileStorage(userData),
      onChange: (rules, status) => this.#changed(rules, status),
    });
  }

  get status(): ThreatReputationStatus {
    return this.#list.status();
  }

  /** Starts with the list from the last run, because the rules must apply before there is a window. */
  start(): () => void {
    this.#list.start();
    if (!this.#rules) this.#install([]);
    return () => clearInterval(this.#refreshing ?? undefined);
  }

  /** Fetches newer lists from now on. Called once there is a window, which doesn't have to wait for them. */
  keepCurrent(): void {
    if (this.#refreshing) return;
    this.#refreshing = setInterval(() => void this.#list.refresh(), REFRESH_MS).unref();
    void this.#list.refresh();
  }

  /** Checks where a page goes. If a popup meets a threat, it is closed and the warning appears over its tab. */
  follow(context: ShellWindowContext, page: Contents, tab = page): void {
    const look = (url: string, opened = false) => {
      const verdict = this.assess(url);
      if (!verdict) return;
      if (page !== tab) page.close();
      if (!tab.destroyed) this.block(context, tab, { url, verdict, opened: opened && page === tab });
    };
    page.on('navigation-start', ({ mainFrame, sameDocument, url }) => {
      if (mainFrame && !sameDocument) look(url);
    });
    page.on('redirect', ({ mainFrame, url }) => {
      if (mainFrame) look(url);
    });
    // A page can come from the site's storage on this machine. There was then no request to refuse.
    page.on('committed', ({ mainFrame, sameDocument, url }) => {
      if (mainFrame && !sameDocument) look(url, true);
    });
    page.on('destroyed', () => this.reports.dismiss(page.id));
  }

  /** Also checks downloads, because a link may lead to a file without opening a page. */
  judgeDownloads(session: Session): Unlisten {
    return session.onDownload((item) => {
      const { contents: page, url, cancelled } = item;
      const verdict = cancelled ? null : this.assess(url);
      if (!verdict) return;
      item.cancel();
      const context = page?.window && this.#shell.contextOf(page.window);
      if (context && !page.destroyed) this.block(context, page, { url, verdict, opened: false });
    });
  }

  block(
    context: ShellWindowContext,
    guest: Contents,
    blocked: { url: string; verdict: ThreatVerdict; opened: boolean },
  ): void {
    this.record(context, guest, blocked.verdict);
    tell(context.win, 'vantle:threat-blocked', { webContentsId: guest.id, ...blocked });
  }

  record({ shellContentsId }: ShellWindowContext, guest: Contents, verdict: ThreatVerdict): void {
    this.reports.record(guest.id, shellContentsId, verdict, this.status);
  }

  #changed(rules: readonly ThreatRule[], status: ThreatReputationStatus): void {
    this.#install(rules);
    for (const win of this.#shell.windows.all()) tell(win, 'vantle:threat-policy', { status });
  }

  #install(rules: readonly ThreatRule[]): void {
    if (rules === this.#rules) return;
    this.#rules = rules;
    this.assess = threatAssessor(rules);
    const before = this.#unfilter;
    this.#unfilter = this.#shell.platform.sessions.filterRequests('known-threats', [rules]);
    before(); // the old rules are removed last, so that there are always some in force
  }
}

/** The form opens in the account's first window, whichever window has the page. */
function openReport(context: ShellWindowContext, { webContentsId }: { webContentsId?: unknown }): { ok: boolean } {
  const { shell, localId, shellContentsId } = context;
  const guest = context.ownedGuest(webContentsId, 'threat-report-mistake');
  const target = shell.windows.primary(localId);
  const report = guest && target && guards.of(shell).reports.prepare(guest.id, shellContentsId, target.contents.id);
  if (!report) return { ok: false };
  tell(target, 'vantle:state', { ui: { threatFeedback: report } });
  bringToFront(target, shell.env);
  return { ok: true };
}

async function sendReport(context: ShellWindowContext, token: unknown, message: unknown): Promise<{ ok: boolean }> {
  const { shell, shellContentsId } = context;
  const { reports } = guards.of(shell);
  const description = typeof message === 'string' ? message.trim() : '';
  const report = description ? reports.consume(token, shellContentsId) : null;
  const guest = report && shell.platform.contents.byId(report.guestId);
  if (!guest || guest.destroyed || guest.window?.contents.id !== report.ownerShellId) return { ok: false };
  const sent = await postReport(context, {
    type: 'bug',
    description,
    logs: [],
    context: { report: 'threat-false-positive', ...report.metadata },
  });
  if (!sent.ok) reports.restore(token as string, report);
  return sent;
}
