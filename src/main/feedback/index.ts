/** Sends the user's feedback to the site itself, if the site accepts it, or else to us: with a screenshot and the last log lines. */
import { setTimeout as delay } from 'node:timers/promises';
import { type Contents, OWN_WORLD, PAGE_WORLD } from '../../platform/index.ts';
import type { FeedbackAnswer, PageReport } from '../../shared/bridge/feedback.ts';
import { readAuthToken } from '../accounts/index.ts';
import { postJson } from '../base/http.ts';
import { currentInstallId } from '../base/install-id.ts';
import { appVersion } from '../base/paths.ts';
import { recentLogs, ulog } from '../base/ulog.ts';
import { encodeScreenshot } from '../pages/index.ts';

import { type Capability, perWindow, type ShellWindowContext } from '../shell/index.ts';
import { type FeedbackLogEntry, recentTrouble, withoutAddresses } from './console-capture.ts';
import { completeFeedback, deliver, registerTaker, takesFeedback } from './site-feedback.ts';

const FEEDBACK_PATH = '/api/feedbackReportCreateNoAuth';
const POST_MS = 5000;
/**
 * Limits both the question whether a page takes reports and the reading of its console, so a
 * hanging page can't hold up the form.
 */
const PROBE_MS = 1500;
const SUBMIT_MS = 30_000;
const MOST_LINES = 100;

/** A screenshot of the window from before the form opened. */
const held = perWindow((): { picture: Promise<string | null> | null } => ({ picture: null }));

export const feedback: Capability = {
  name: 'feedback',
  commands: {
    'feedback-capable': async ({ ownedGuest }, { webContentsId }) => {
      // A missing or malformed id becomes NaN or 0, which is not above zero, and so counts as no
      // page.
      const guest = Number(webContentsId) > 0 ? ownedGuest(webContentsId, 'feedback-capable') : null;
      if (!guest) return { capable: false, host: '' };
      return { capable: await listens(guest), host: URL.parse(guest.url)?.host ?? '' };
    },
    'feedback-precapture': async (context) => {
      const picture = windowPicture(context);
      // The promise is stored before it settles, so that a shot or a submission that arrives
      // during the capture waits for this picture instead of taking one with the form in it.
      held.set(context, { picture });
      await picture;
      return { ok: true };
    },
    'feedback-shot': async (context, { webContentsId }) => {
      const guest = Number(webContentsId) > 0 ? context.ownedGuest(webContentsId, 'feedback-shot') : null;
      // A given page is captured by itself and unmasked; without one, the window's held picture is
      // used, or a new one if none was held.
      return { uri: await (guest ? pagePicture(guest) : (held.of(context).picture ?? windowPicture(context))) };
    },
    'feedback-submit': async (context, sent): Promise<FeedbackAnswer> => {
      const message = typeof sent.message === 'string' ? sent.message.trim() : '';
      if (!message) return { ok: false };
      const type = sent.type === 'feature' || sent.type === 'design' ? sent.type : 'bug';
      const guest = Number(sent.webContentsId) > 0 ? context.ownedGuest(sent.webContentsId, 'feedback-submit') : null;
      // Only an explicit `false` leads to the site, and only if its page still answers that it
      // takes reports. Everything else falls through to the service.
      if (sent.vantleSelf === false && guest && (await listens(guest))) return tellSite(guest, message, type);
      const chatId = Number(sent.chatWebContentsId);
      // If both ids name the same page, it counts only as the guest; otherwise its console lines
      // would be in the report twice.
      const chat = chatId > 0 && chatId !== guest?.id ? context.ownedGuest(chatId, 'feedback-submit') : null;
      return tellService(context, { guest, chat }, message, type);
    },
  },
  calls: {
    'feedback.register': ({ page }, { acks }) => registerTaker(page, acks),
    'feedback.complete': ({ page }, result) => completeFeedback(page, result),
  },
};

/**
 * A registered page is known at once; only others have to be asked, which can take up to PROBE_MS.
 */
const listens = async (guest: Contents): Promise<boolean> => takesFeedback(guest) || hasTaker(guest);

/**
 * Calling `page-feedback` with null asks without handing over a report. An answer other than
 * `true`, an exception and a timeout all mean no. The timer is unreferenced, so it doesn't keep
 * the process running.
 */
const hasTaker = (guest: Contents): Promise<boolean> =>
  Promise.race([
    guest.call('page-feedback', [null], { world: PAGE_WORLD }),
    delay(PROBE_MS, false, { ref: false }),
  ]).then(
    (answer) => answer === true,
    () => false,
  );

async function tellSite(guest: Contents, text: string, type: string): Promise<FeedbackAnswer> {
  const picture = await pagePicture(guest);
  // Only what follows the picture's first comma is sent, so `data:image/png;base64,AAAA` becomes
  // `AAAA`. Without a picture the field is an empty string.
  const report = { text, type, screenshotBase64: picture?.split(',')[1] ?? '' };
  // Success is null from `deliver` but an empty string from `handOver`, so the result is tested
  // for being empty, not compared with null.
  const error = takesFeedback(guest) ? await deliver(guest, report) : await handOver(guest, report);
  if (!error) return { ok: true, routedTo: 'site' };
  ulog('feedback', 'page-flag feedback was not accepted', { webContentsId: guest.id, error }, 'warn');
  return { ok: false, routedTo: 'site', error };
}

/**
 * Resolves to an empty string if the page returned `true`, else to the reason for the user. The
 * time limit ends only the waiting: the call in the page is not cancelled and may still finish.
 */
const handOver = (guest: Contents, report: PageReport): Promise<string> =>
  Promise.race([
    guest.call('page-feedback', [report], { world: PAGE_WORLD, gesture: true }).then(
      (taken) => (taken === true ? '' : 'The site did not accept the report.'),
      () => 'The page could not receive the report.',
    ),
    delay(SUBMIT_MS, 'The site did not acknowledge the report.', { ref: false }),
  ]);

async function tellService(
  context: ShellWindowContext,
  { guest, chat }: { guest: Contents | null; chat: Contents | null },
  description: string,
  type: string,
): Promise<FeedbackAnswer> {
  // Both consoles are read at the same time, and the results keep the order guest, chat. A page
  // that is null contributes no lines.
  const [lines, chatLines] = await Promise.all([guest, chat].map((page) => (page ? linesOf(page) : [])));
  // The fallback applies if no capture was started. One that ended in null is not repeated, and
  // the report then goes without a screenshot.
  const screenshot = await (held.of(context).picture ?? windowPicture(context));
  const input = {
    type,
    description,
    logs: mergeLogs([...lines!, ...chatLines!]),
    ...(screenshot && { screenshot }),
    context: {
      source: 'electron-main',
      platform: process.platform,
      arch: process.arch,
      installId: currentInstallId(),
      vantleVersion: appVersion(),
      runtime: { electron: appVersion(), chromium: await engineVersion(context.win.contents) },
      activeWebview: guest && about(guest, lines!),
      chatCompanion: chat && about(chat, chatLines!),
    },
  };
  return postReport(context, input);
}

/**
 * Takes the lines as they were before merging, so the count can be higher than the number of the
 * page's lines that end up in `logs`.
 */
const about = ({ url }: Contents, { length }: FeedbackLogEntry[]) => ({
  host: URL.parse(url)?.hostname || 'unknown-host',
  consoleEntries: length,
});

/** The latest lines of the page's console; none if the page hangs. */
const linesOf = (guest: Contents): Promise<FeedbackLogEntry[]> =>
  Promise.race([guest.consoleLines(), delay(PROBE_MS, [], { ref: false })]).then(recentTrouble, () => []);

/** Sends any report to us. Reports from private windows are anonymous. */
export async function postReport(
  { shell: { settings }, isPrivate, contentSession }: ShellWindowContext,
  input: Record<string, unknown>,
): Promise<{ ok: boolean }> {
  // If the token can't be read, the report is still sent, with an empty token as from a private
  // window.
  const token = isPrivate ? '' : await readAuthToken(contentSession.cookies, settings).catch(() => '');
  const reply = await postJson(settings.serviceOrigin + FEEDBACK_PATH, { input }, { token, timeoutMs: POST_MS }).catch(
    () => null,
  );
  return { ok: reply?.ok === true };
}

/**
 * Our own log entries get their tag as a prefix, because the merged entries have no field for it.
 */
function mergeLogs(ofPage: FeedbackLogEntry[]): FeedbackLogEntry[] {
  const own = recentLogs(200)
    .filter(({ tag }) => tag !== 'guest-console' && tag !== 'webview')
    .map(({ timestamp, level, tag, message }) => ({ timestamp, level, message: `[${tag}] ${message}` }));
  // Addresses are reduced before the text is cut to 800 characters, so that none is cut in half
  // first. Sorting has to come before the last cut: of 80 own and 60 page entries, the 40 oldest
  // go, whichever side they are from.
  return [...own, ...ofPage]
    .map((entry) => ({ ...entry, message: withoutAddresses(entry.message).slice(0, 800) }))
    .sort((a, b) => a.timestamp - b.timestamp)
    .slice(-MOST_LINES);
}

/**
 * Reads the version from the user agent of the window's own page: `Chrome/1.2.3` gives `1.2.3`. It
 * is empty if there is no match or the script fails.
 */
const engineVersion = (own: Contents): Promise<string> =>
  own.run("/Chrome\\/([\\d.]+)/.exec(navigator.userAgent)?.[1] ?? ''").then(String, () => '');

/**
 * Failures to capture or to encode both become null, so callers need no error handling and can go
 * on without a picture.
 */
const pagePicture = (page: Contents): Promise<string | null> =>
  page
    .capture()
    .then(encodeScreenshot)
    .catch(() => null);

/** A screenshot of the window without the visited pages, which are private. Null if they can't be masked. */
export async function windowPicture({ win }: ShellWindowContext): Promise<string | null> {
  const picture = await pagePicture(win.contents);
  return picture && win.contents.call('masked-picture', [picture], { world: OWN_WORLD }).catch(() => null);
}
