/**
 * Keeps what people type in pages, in case a page ends without their doing: its process or the whole engine crashes, it hangs and is
 * reloaded, or the system ends the browser. The next page of the same tab at the same address gets it back.
 */
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { type Contents, OWN_WORLD } from '../../platform/index.ts';
import { ownDomainOf } from '../../shared/own-domain.ts';
import { LOGIN_TYPED, NAME_TYPED, type TypedLogin } from '../../shared/page-logins.ts';
import { sharedTime } from '../../shared/press-time.ts';
import { WRITTEN_FIELDS, type WrittenField } from '../../shared/writing.ts';
import { dockScope } from '../dock/index.ts';
import { type Capability, perIdentity, perShell, perWindow, type ShellWindowContext } from '../shell/index.ts';
import { tabCloses } from '../tab-storage/index.ts';
import { inPopup, isInPopup, LastLetters, type Members, tabWith, type Words } from './last-letters.ts';

/** In characters, for all tabs of a window. The least recently edited ones are dropped first. */
const MOST_TEXT = 10_000_000;
/** In characters, for each page behind the one in a tab. */
const MOST_BEHIND = 20_000;
const MOST_TRIES = 15;
const RETRY_MS = 100;
/** The load was stopped, and the page at hand stays. */
const ABORTED = -3;
/** How long after a click or Enter a page that leads elsewhere probably does what the user wanted, such as signing out. */
const PRESS_MS = 5000;

/**
 * `isLeft`: its page has given way to another one. `isSent`: it is on its way to a server, or the server's answer is still unclear.
 * `isRefused`: the page has tried to save it since, in vain. `isUntold`: so it seems to us, but the page has yet to hear and tell of it. `isOwed`: the next page at its address gets it back, however the user comes there.
 * `document`: stands for the newest document in the tab. `leftAt`: when the page led away from it on its own. `isCut`: it did so while the
 * user was writing, perhaps because a session had ended.
 */
type Letter = Words & {
  page: Contents | null;
  size: number;
  isLeft?: boolean;
  isSent?: boolean;
  isRefused?: boolean;
  isUntold?: boolean;
  isOwed?: boolean;
  document?: object;
  leftAt?: number;
  isCut?: boolean;
};

/** By tab. */
const letters = perWindow(() => new Map<string, Letter>());
const tabs = new WeakMap<Contents, string>();
/** Popups have no tab of their own. The next one over the same tab gets back what was typed in them. */
const popups = perWindow(() => new Map<string, Contents>());
/** By page: what to do for its popups once its tab is known. */
const earlyPopups = new WeakMap<Contents, (() => void)[]>();
/** The address that each page requested last. The answer may have come from another one. */
const asked = new WeakMap<Contents, string>();
const lastLetters = perIdentity(({ id, root, ends }, shell) => {
  const isTab = (tabId: string) => dockScope(shell, id).current.tabs.some((tab) => tab.id === tabId);
  const file = root && join(root, 'letters.json'); // private windows have none
  return ends.adopt(new LastLetters(file, shell.platform.secrets, isTab), (last) => last.close());
});
const hostOf = (url: string): string => URL.parse(url)?.hostname ?? '';
const membersOf = (context: ShellWindowContext, url: string): Members | undefined =>
  lastOf(context).membersOf(ownDomainOf(hostOf(url)) ?? hostOf(url));

/** Whether someone else has signed in since. The user may have a different name in each part of a site. */
function isOthers(context: ShellWindowContext, { members = {} }: Words, url: string): boolean {
  const now = membersOf(context, url) ?? {};
  return Object.entries(members).some(([host, name]) => (now[host] ?? name) !== name);
}

/** Pages that opened while the keyring was still locked. */
const early = perShell(() => new Set<Contents>());
const lastOf = ({ shell, identity }: ShellWindowContext) => lastLetters.of(shell, identity);

export const writing: Capability = {
  name: 'writing',
  start(shell) {
    const {
      platform: { channels, secrets },
      contextOf,
    } = shell;
    void secrets.opened?.then(() => {
      for (const page of early.of(shell)) {
        const context = page.window && contextOf(page.window);
        if (context && takeLast(context, page) && page.url) void arrived(context, page, page.url);
      }
      early.of(shell).clear();
    });
    using ends = new DisposableStack();
    ends.defer(
      channels.listen(WRITTEN_FIELDS, 'guest', ({ contents, frame, document }, fields, isRefused) => {
        if (document.gone.aborted) return; // the next page is already there, and would get this text
        const context = contents.window && contextOf(contents.window);
        const tabId = tabs.get(contents);
        if (context && frame.top && tabId) keep(context, tabId, contents, fields as WrittenField[], isRefused === true);
      }),
    );
    for (const channel of [LOGIN_TYPED, NAME_TYPED])
      ends.defer(
        channels.listen(channel, 'guest', ({ contents, frame }, typed, isLogin = true) => {
          const context = contents.window && contextOf(contents.window);
          const name = typeof typed === 'string' ? typed : (typed as TypedLogin | null)?.username;
          const member = String(name ?? '')
            .trim()
            .toLowerCase();
          if (context && member && isLogin) lastOf(context).signedIn(hostOf(frame.url), member);
        }),
      );
    const all = ends.move();
    return () => all.dispose();
  },
  commands: {
    'tab-page': (context, { tabId, webContentsId }) => {
      const page = context.ownedGuest(webContentsId, 'tab-page');
      if (!page) return null;
      tabs.set(page, String(tabId));
      for (const adopt of earlyPopups.get(page) ?? []) adopt();
      earlyPopups.delete(page);
      takeLast(context, page);
      if (!context.shell.platform.secrets.available) {
        const pages = early.of(context.shell).add(page);
        page.once('destroyed', () => pages.delete(page));
      }
      if (page.url) void arrived(context, page, page.url);
      return null;
    },
    'tab-closing': (context, { tabId, closed }) => {
      lastOf(context).closing(String(tabId), String(closed));
      tabCloses(context.shell, context.identity, String(tabId));
      return null;
    },
    'tab-closed': (context, { tabId }) => {
      const kept = letters.of(context);
      for (const id of [...kept.keys()].filter((id) => tabWith(id) === String(tabId))) {
        if (kept.get(id)?.isSent) forget(context, id);
        kept.delete(id);
        lastOf(context).leave(id, context.id);
      }
      return null;
    },
    'popup-left': (context, { webContentsId }) => {
      const open = [...popups.of(context)];
      const [id, popup] = open.find(([, one]) => one.id === webContentsId) ?? []; // its page may be gone by now
      if (!id || !popup) return null;
      tabs.delete(popup); // its last words may still be on the way
      const letter = letters.of(context).get(id);
      if (letter?.page === popup && !letter.isOwed) forget(context, id); // nobody can go back to it there
      return null;
    },
    'tab-reopening': (context, { tabId, closed }) => {
      lastOf(context).reopen(String(tabId), String(closed));
      return null;
    },
    'forget-closed-tabs': (context) => {
      lastOf(context).forgetClosed();
      return null;
    },
  },
  windowClosing(context) {
    for (const tabId of letters.of(context).keys()) lastOf(context).leave(tabId, context.id); // the tab lives on elsewhere, and at the next start
  },
  popupOpened(context, popup, _opener, tab) {
    follow(context, popup);
    if (popup.session !== tab.session) return;
    const adopt = () => adoptPopup(context, popup, tabs.get(tab)!);
    if (tabs.has(tab)) adopt();
    else earlyPopups.set(tab, [...(earlyPopups.get(tab) ?? []), adopt]);
  },
  guestAttached: follow,
};

function adoptPopup(context: ShellWindowContext, popup: Contents, tabId: string): void {
  const open = popups.of(context);
  let id = inPopup(tabId);
  while (open.get(id)?.destroyed === false) id = inPopup(id);
  open.set(id, popup);
  tabs.set(popup, id);
  takeLast(context, popup);
  if (popup.url) void arrived(context, popup, popup.url);
}

function follow(context: ShellWindowContext, page: Contents): void {
  const tabOf = () => tabs.get(page) ?? '';
  let isInterrupted = false;
  let isStep = false;
  let newest = {};
  let isByPage = false;
  let pressedAt = Number.NEGATIVE_INFINITY;
  let isUnasked = false;
  const lastAnswer = { refused: 0, taken: 0 };
  page.on('written', () => void keepWriting(page, []));
  page.on('input', ({ type, key }) => {
    if (type !== 'keyDown' || key?.key === 'Enter') pressedAt = performance.now();
  });
  page.on('interrupted', () => {
    isInterrupted = true;
  });
  page.on('navigation-start', (start) => {
    isStep = start.isStep === true;
    isByPage = start.byPage;
    isUnasked = isByPage && performance.now() - pressedAt > PRESS_MS;
    asked.set(page, start.url);
    const letter = letters.of(context).get(tabOf());
    if (!letter) return;
    if (!letter.isLeft) {
      letter.isSent = start.sendsForm === true;
      if (letter.isSent) letter.isRefused = letter.isUntold = false; // now its answer counts
    } else if (isStep) letter.isSent = false;
    else if (letter.isSent && (!start.byPage || page.touched)) {
      // Otherwise the answer leads on by itself.
      if (letter.isRefused) Object.assign(letter, { isSent: false, isOwed: true });
      else forget(context, tabOf());
    }
  });
  // On a busy machine, a page may have gone to its login before it can tell us that the server has refused the text, or even before we hear
  // of that ourselves.
  page.on('answered', ({ at, isRefused }) => {
    const kind = isRefused ? 'refused' : 'taken';
    lastAnswer[kind] = Math.max(lastAnswer[kind], at);
    const letter = letters.of(context).get(tabOf());
    if (letter?.page !== page) return;
    const wasRefused = lastAnswer.refused > lastAnswer.taken;
    if (!letter.isLeft) letter.isUntold = wasRefused && !letter.isRefused;
    else if (at < (letter.leftAt ?? 0)) letter.isOwed = wasRefused;
  });
  page.on('failed-load', ({ code, mainFrame }) => {
    const letter = letters.of(context).get(tabOf());
    if (!letter || !mainFrame || code === ABORTED) return;
    letter.isOwed ||= letter.isSent === true || asked.get(page) === letter.url; // no page has taken it, nor the server
    letter.isSent = false;
  });
  page.on('committed', ({ url, mainFrame, sameDocument, remembered }) => {
    if (!mainFrame) return;
    const letter = letters.of(context).get(tabOf());
    if (!sameDocument) {
      if (letter && letter.page === page && !letter.isLeft) putBehind(context, tabOf(), letter, url);
      const document = (newest = {});
      if (letter?.url !== url) giveBehind(context, page, url, { isStep, remembered }, () => newest === document);
    }
    if (!letter) return;
    if (!sameDocument && !letter.isLeft && isByPage) {
      letter.isRefused ||= letter.isUntold === true;
      if (letter.isRefused)
        letter.isSent = true; // it may have gone to its login
      else if (!letter.isSent) Object.assign(letter, { leftAt: sharedTime(), isCut: isUnasked });
    }
    if (!sameDocument) void arrived(context, page, url, isInterrupted || isStep || remembered === true);
    else if (letter.page === page && !letter.isLeft)
      lastOf(context).set(tabOf(), context.id, Object.assign(letter, { url }));
    if (!sameDocument) isInterrupted = false;
  });
}

/** Returns whether the tab had text left from an earlier start, or from another window. */
function takeLast(context: ShellWindowContext, page: Contents): boolean {
  const id = tabs.get(page) ?? '';
  const last = letters.of(context).has(id) ? undefined : lastOf(context).take(id, context.id);
  if (last) letters.of(context).set(id, { ...last, page: null, size: sizeOf(last.fields) });
  return last !== undefined;
}

function keep(
  context: ShellWindowContext,
  tabId: string,
  page: Contents,
  fields: WrittenField[],
  isRefused: boolean,
): void {
  const kept = letters.of(context);
  const before = kept.get(tabId);
  forget(context, tabId);
  if (fields.length === 0) return;
  const known = before?.page === page && !before.isLeft ? before : null;
  const isSent = known?.isSent === true; // the last words are told on the way
  const isSame = known !== null && fields.every(({ value }, index) => value === known.fields[index]?.value);
  const isOlder = fields.some(isWaiting);
  const members = (isOlder && before?.members) || membersOf(context, page.url); // the page may be the login where someone else signs in
  const title = page.posted ? page.title : isOlder ? before?.title : undefined;
  const letter: Letter = {
    page,
    url: page.url,
    fields,
    size: sizeOf(fields),
    isSent,
    isRefused,
    isUntold: isSame && !isRefused && known.isUntold === true,
    ...(members && { members }),
    ...(title !== undefined && { title }),
  };
  kept.set(tabId, letter);
  lastOf(context).set(tabId, context.id, letter);
  let size = kept.values().reduce((sum, letter) => sum + letter.size, 0);
  for (const [oldest, letter] of kept) {
    if (size <= MOST_TEXT) break;
    forget(context, oldest);
    size -= letter.size;
  }
}

const sizeOf = (fields: WrittenField[]): number => fields.reduce((sum, { value }) => sum + value.length, 0);

function forget(context: ShellWindowContext, tabId: string): void {
  if (letters.of(context).delete(tabId)) lastOf(context).delete(tabId, context.id);
}

/**
 * A new document is in the tab. It gets the text typed in the last one if it is the same page and was not deliberately reloaded. If the
 * user followed a link, they may come back to their text, just as the engine restores plain fields. What was sent is forgotten, unless the
 * server has not taken it: then it is there again once the user has signed in or tries anew.
 */
async function arrived(context: ShellWindowContext, page: Contents, url: string, isSame = false): Promise<void> {
  const kept = letters.of(context);
  const tabId = tabs.get(page) ?? '';
  const letter = kept.get(tabId);
  if (!letter) return;
  const isOther = letter.url !== url;
  const isSent = letter.isSent === true && letter.fields.some((field) => !field.is);
  const wasOwed = letter.isOwed === true || letter.fields.some(isWaiting);
  const comesBack = isSame || letter.page !== page || wasOwed;
  const isOpen = isSent || (letter.isCut === true && !comesBack);
  if (!isOther && !isOpen && !comesBack) {
    lastOf(context).forgetBehind(tabId, url);
    return forget(context, tabId);
  }
  // The server may have led on to its login, and the user has yet to find the way back to where a popup had led them.
  const isOwed = wasOwed || (comesBack && (asked.get(page) === letter.url || isInPopup(tabId)));
  const document = {};
  Object.assign(letter, { page, document, isLeft: isOther || isOpen, isSent, isOwed, isCut: false });
  const isWanted = () => kept.get(tabId) === letter && letter.document === document;
  if (isOpen) {
    const places = letter.fields.map(({ called, id, at, label }) => ({ called, id, at, ...(label && { label }) })); // it may be a page of another site
    const answer = await insist(page, isWanted, () => page.call('form-answer', [places], { world: OWN_WORLD }));
    if (!answer || !isWanted()) return;
    if (!isSent && answer !== 'refused') return isOther ? undefined : forget(context, tabId);
    const isTaken = answer === 'taken' && !letter.isRefused;
    const left = isTaken ? letter.fields.filter((field) => field.is) : letter.fields; // the rest was not part of the form
    if (left.length === 0) return forget(context, tabId);
    letter.isOwed =
      (isTaken && left.some(isWaiting)) || answer === 'refused' || (answer === 'unclear' && letter.isRefused === true);
    lastOf(context).set(tabId, context.id, Object.assign(letter, { fields: left, isSent: false }));
  }
  if (isOther || (isOpen && !letter.isOwed)) return;
  if (isOthers(context, letter, url)) {
    letter.isLeft = true; // it waits for who wrote it
    return;
  }
  letter.isOwed = true;
  const giveBack = async () => {
    const isOthers = page.posted && letter.title !== undefined && letter.title !== page.title;
    if (isOthers)
      letter.isLeft = true; // it waits for the page of what it is about
    else if (await keepWriting(page, letter.fields, isWanted)) Object.assign(letter, { isLeft: false, isOwed: false });
  };
  if (page.loading) page.once('stop-loading', giveBack);
  else void giveBack();
}

/**
 * The engine fills in the pages behind this one when the user goes back, but only until it ends. The page of a form with several steps may
 * always have the same address.
 */
function putBehind(
  context: ShellWindowContext,
  tabId: string,
  { url, fields, members, isSent = false }: Letter,
  next: string,
): void {
  if (url === next && !isSent) return;
  const left = fields.filter((field) => !field.is && !(isSent && isRich(field)));
  if (left.length > 0 && sizeOf(left) <= MOST_BEHIND)
    lastOf(context).putBehind(tabId, { url, fields: left, ...(members && { members }) });
}

/** Gives a page from the tab's history what was written there. The engine fills in plain fields itself, unless it has forgotten the page. */
function giveBehind(
  context: ShellWindowContext,
  page: Contents,
  url: string,
  { isStep, remembered = false }: { isStep: boolean; remembered?: boolean },
  isWanted: () => boolean,
): void {
  const words = isStep || remembered ? lastOf(context).behind(tabs.get(page) ?? '', url) : undefined;
  const fields = words?.fields.filter((field) => remembered || isRich(field)) ?? [];
  const isUnclear = !words?.members && membersOf(context, url) !== undefined;
  if (!words || fields.length === 0 || isUnclear || isOthers(context, words, url)) return;
  const give = () => void keepWriting(page, fields, isWanted);
  if (page.loading) page.once('stop-loading', give);
  else give();
}
const isRich = ({ called }: WrittenField): boolean => called.startsWith('text|');

const isWaiting = (field: WrittenField): boolean => field.is === 'waiting';

/** Returns whether the page got the message. */
const keepWriting = async (page: Contents, left: WrittenField[], isWanted = () => true): Promise<boolean> =>
  (await insist(page, isWanted, () => page.call('keep-writing', [left], { world: OWN_WORLD }).then(() => true))) ===
    true && isWanted();

/** On a busy machine, the engine refuses scripts while a page moves from one process to another. */
async function insist<Answer>(
  page: Contents,
  isWanted: () => boolean,
  ask: () => Promise<Answer>,
): Promise<Answer | null> {
  for (let tries = 1; tries <= MOST_TRIES && !page.destroyed && isWanted(); tries++) {
    const answer = await ask().catch(() => null);
    if (answer !== null) return answer;
    await delay(tries * RETRY_MS);
  }
  return null;
}
