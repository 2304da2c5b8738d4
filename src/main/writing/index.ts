/**
 * Keeps what people type in pages, in case a page ends without their doing: its process or the whole engine crashes, it hangs and is
 * reloaded, its session has expired, or the system ends the browser. The tab then offers the text, and the user decides what to do with it:
 * sites show one record after another at the same address, so nothing is ever filled in unasked.
 */
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { type Contents, OWN_WORLD } from '../../platform/index.ts';
import type { UnsavedAct, UnsavedText } from '../../shared/bridge/writing.ts';
import { ownDomainOf } from '../../shared/own-domain.ts';
import { LOGIN_TYPED, NAME_TYPED, type TypedLogin } from '../../shared/page-logins.ts';
import { type Typing, WRITTEN_FIELDS, type WrittenField } from '../../shared/writing.ts';
import { dockScope } from '../dock/index.ts';
import {
  type Capability,
  perIdentity,
  perShell,
  perWindow,
  type Shell,
  type ShellWindowContext,
} from '../shell/index.ts';
import { tabCloses } from '../tab-storage/index.ts';
import { asCopied, firstWords } from './copied.ts';
import { LastLetters, type Letter, type Members } from './last-letters.ts';

const MOST_TRIES = 15;
const RETRY_MS = 100;
/** The load was stopped or refused, and the page at hand stays. */
const STAYS: readonly number[] = [-3, -20];
/** How long after a click or Enter a page that leads elsewhere probably does what the user wanted, such as signing out. */
const PRESS_MS = 5000;

/** Looking for the text in long pages may take at most 1/`SHARE` of their time. */
const SHARE = 50;

const tabs = new WeakMap<Contents, string>();
/** The tab's page under each popup. */
const below = new WeakMap<Contents, Contents>();
/** When the user has typed last in each page, and whether it asked for a login all along. */
const typings = new WeakMap<Contents, Typing>();
/** `looksAfter`: until then, the page is left alone. `isCopied`: the user has the text, and probably pastes it. */
type Notice = { page: Contents; letter: Letter; canRestore: boolean; looksAfter?: number; isCopied?: boolean };
/** What each tab of the window offers. */
const notices = perWindow(() => new Map<string, Notice>());
const lastLetters = perIdentity(({ id, root, ends }, shell) => {
  const isTab = (tabId: string) => dockScope(shell, id).current.tabs.some((tab) => tab.id === tabId);
  const file = root && join(root, 'letters.json'); // private windows have none
  return ends.adopt(new LastLetters(file, shell.platform.secrets, isTab), (last) => last.close());
});
const lastOf = ({ shell, identity }: ShellWindowContext) => lastLetters.of(shell, identity);
/** Pages that opened while the keyring was still locked. */
const early = perShell(() => new Set<Contents>());

const tabOf = (page: Contents): string | undefined => tabs.get(below.get(page) ?? page);
const hostOf = (url: string): string => URL.parse(url)?.hostname ?? '';
const siteOf = (url: string): string => ownDomainOf(hostOf(url)) ?? hostOf(url);
const membersOf = (context: ShellWindowContext, url: string): Members | undefined =>
  lastOf(context).membersOf(siteOf(url));

/** Whether someone else has signed in since. The user may have a different name in each part of a site. */
function isOthers(context: ShellWindowContext, { members, url, isLeft }: Letter): boolean {
  const now = membersOf(context, url) ?? {};
  if (!members) return isLeft === true && Object.keys(now).length > 0;
  return Object.entries(members).some(([host, name]) => (now[host] ?? name) !== name);
}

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
        if (context) void offer(context, page, true);
      }
      early.of(shell).clear();
    });
    using ends = new DisposableStack();
    ends.defer(
      channels.listen(WRITTEN_FIELDS, 'guest', ({ contents, frame, document }, fields, typing) => {
        if (document.gone.aborted) return; // the next page is already there
        const context = contents.window && contextOf(contents.window);
        if (context && frame.top) keep(context, contents, fields as WrittenField[], typing as Typing);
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
      if (!context.shell.platform.secrets.available) {
        const pages = early.of(context.shell).add(page);
        page.once('destroyed', () => pages.delete(page));
      }
      if (page.url) void offer(context, page, true);
      return null;
    },
    'tab-closing': (context, { tabId, closed }) => {
      lastOf(context).closing(String(tabId), String(closed));
      tabCloses(context.shell, context.identity, String(tabId));
      return null;
    },
    'popup-left': (context, { webContentsId }) => {
      const isMeant = ({ page }: Letter) => page?.id === webContentsId && page !== undefined;
      for (const popup of context.shell.platform.contents.all()) if (popup.id === webContentsId) below.delete(popup); // its last words may still be on the way
      forget(context, isMeant);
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
    'unsaved-text': async (context, { tabId, act }) => {
      const notice = notices.of(context).get(String(tabId));
      if (!notice || !Object.hasOwn(ACTS, String(act))) return false;
      await ACTS[act as UnsavedAct](context, notice);
      return true;
    },
  },
  pageReady: tellNotices,
  popupOpened(context, popup, _opener, tab) {
    if (popup.session === tab.session) below.set(popup, tab);
    follow(context, popup);
  },
  guestAttached: follow,
};

/** The browser is about to quit, and the user was asked about everything that is being typed. */
export function forgetTyping(shell: Shell): void {
  for (const window of shell.windows.all()) {
    const context = shell.contextOf(window);
    if (context) lastOf(context).drop(({ isOpen }) => isOpen === true);
  }
}

function keep(context: ShellWindowContext, page: Contents, fields: WrittenField[], typing: Typing): void {
  const tabId = tabOf(page);
  if (!tabId || !Array.isArray(fields) || !fields.every(isField)) return;
  typings.set(page, typing);
  const letter = lastOf(context).openIn(page);
  if (fields.length === 0) return letter && lastOf(context).drop((one) => one === letter);
  const { url } = page;
  const members = membersOf(context, url);
  lastOf(context).keep(letter ?? { tabId, url, fields, page, isOpen: true, ...(below.has(page) && { isOver: true }) }, {
    ...{ url, fields },
    ...(members && { members }),
  });
}

/** The page's process may have been taken over. */
const isField = (field: WrittenField | null): boolean =>
  typeof field?.text === 'string' && Object.values(field).every((value) => typeof value === 'string' || value === true);

/** A text that has gone to the server, or may have: the next page of the tab tells. `isSent`: with a form. */
type Open = { letter: Letter; isSent: boolean; isCut: boolean; askedBefore: boolean };

function follow(context: ShellWindowContext, page: Contents): void {
  const last = lastOf(context);
  let way = { url: '', byPage: false, isStep: false, sendsForm: false, isUnasked: false };
  let pressedAt = Number.NEGATIVE_INFINITY;
  let isNew = true;
  let isInterrupted = false;
  let here = '';
  let open: Open | null = null;
  /** What was in a form that no server has answered. It can be sent again. */
  let unsent: Letter | null = null;
  const answered = { refused: 0, taken: 0 };

  /** The page has ended without the user's doing. */
  const lose = () => {
    const letter = last.openIn(page);
    if (!letter) return;
    last.keep(letter, { isOpen: false });
    const tab = below.get(page);
    if (tab) void offer(context, tab);
  };
  const judge = async ({ letter, isSent, isCut, askedBefore }: Open) => {
    const isWanted = () => open?.letter === letter;
    const answer = await insist(page, isWanted, () => page.call('form-answer', [askedBefore], { world: OWN_WORLD }));
    if (!answer || !isWanted()) return;
    open = null;
    const wasRefused = answered.refused > Math.max(answered.taken, typings.get(page)?.at ?? 0);
    if (answer === 'refused' && (isSent || isCut || wasRefused)) last.keep(letter, { isLeft: false });
    else if (isSent) forgetSent(letter);
    void offer(context, below.get(page) ?? page, answer === 'taken'); // the link may have led to the page itself
  };
  const forgetSent = (letter: Letter) => {
    const fields = letter.fields.filter(({ isAside }) => isAside);
    if (fields.length > 0) last.keep(letter, { fields });
    else last.drop((one) => one === letter);
  };

  page.on(
    'written',
    () =>
      void insist(
        page,
        () => true,
        () => page.call('keep-writing', [], { world: OWN_WORLD }).then(() => true),
      ),
  );
  page.on('input', ({ type, key }) => {
    if (type !== 'keyDown' || key?.key === 'Enter') pressedAt = performance.now();
  });
  page.on('interrupted', () => {
    isInterrupted = true;
  });
  page.on('gone', () => {
    isInterrupted = true;
    lose();
  });
  page.on('destroyed', () => {
    if (context.win.closing) last.drop(({ isOpen, page: own }) => isOpen === true && own === page);
    else lose();
    for (const [tabId, notice] of notices.of(context)) if (notice.page === page) show(context, tabId, null);
  });
  page.on('answered', ({ at, isRefused }) => {
    const kind = isRefused ? 'refused' : 'taken';
    answered[kind] = Math.max(answered[kind], at);
  });
  page.on('navigation-start', ({ url, mainFrame, sameDocument, byPage, isStep = false, sendsForm = false }) => {
    if (!mainFrame || sameDocument) return;
    way = { url, byPage, isStep, sendsForm, isUnasked: byPage && performance.now() - pressedAt > PRESS_MS };
  });
  page.on('failed-load', ({ code, mainFrame }) => {
    const letter = last.openIn(page);
    if (!letter || !mainFrame || STAYS.includes(code)) return;
    last.keep(letter, { isOpen: false, isLeft: !way.sendsForm }); // no server has taken it
    if (way.sendsForm) unsent = letter;
  });
  page.on('committed', ({ url, mainFrame, sameDocument, remembered = false }) => {
    if (!mainFrame) return;
    const letter = last.openIn(page);
    if (sameDocument) {
      here = url;
      return letter && last.keep(letter, { url });
    }
    const isBack = isNew || isInterrupted || way.isStep || remembered;
    const left = here;
    last.drop(({ tabId, url, isLeft }) => isLeft === true && tabId === tabOf(page) && url === left); // what the user leaves now takes its place
    here = url;
    if (open && !way.isUnasked) {
      if (open.isSent) forgetSent(open.letter); // the user has gone on from the answer
      open = null;
    }
    if (letter && isInterrupted) last.keep(letter, { isOpen: false });
    else if (letter && !way.byPage && !way.isStep && letter.url === url)
      last.drop((one) => one === letter); // reloaded
    else if (letter) {
      const isSent = way.sendsForm && letter.fields.some(({ isAside }) => !isAside);
      last.keep(letter, { isOpen: false, isLeft: true });
      if (way.byPage)
        open = { letter, isSent, isCut: way.isUnasked, askedBefore: typings.get(page)?.asksForLogin === true };
    }
    if (unsent && way.sendsForm && !way.byPage && last.has(unsent))
      open = { letter: unsent, isSent: true, isCut: false, askedBefore: typings.get(page)?.asksForLogin === true };
    unsent = null;
    isNew = isInterrupted = false;
    if (open) void judge(open);
    else void offer(context, page, isBack);
  });
}

/** Shows what the tab has lost, unless its page has it. `isBack`: the page was there before. */
async function offer(context: ShellWindowContext, page: Contents, isBack = false): Promise<void> {
  const tabId = tabs.get(page);
  if (!tabId || page.destroyed || !page.url) return;
  const isFor = (letter: Letter) =>
    letter.isLeft
      ? isBack && letter.url === page.url
      : letter.isOver === true || siteOf(letter.url) === siteOf(page.url);
  const letter = lastOf(context)
    .lostBy(tabId)
    .find((one) => isFor(one) && !isOthers(context, one));
  const shown = notices.of(context).get(tabId);
  if (letter && shown?.letter === letter && shown.page === page) return; // it asks the page itself from time to time
  show(context, tabId, null);
  if (!letter) return;
  const { url } = page;
  const isWanted = () => lastOf(context).has(letter) && page.url === url && !notices.of(context).has(tabId);
  const remains = await insist(page, isWanted, () =>
    page.call('unsaved-text', [letter.fields, 'wait'], { world: OWN_WORLD }),
  );
  if (!isWanted() || page.destroyed || isOthers(context, letter)) return;
  if (!remains?.isThere) {
    lastOf(context).keep(letter, { isLeft: false });
    return show(context, tabId, { page, letter, canRestore: canRestore(letter, page, remains?.fields) });
  }
  if (letter.isLeft) return; // the engine may have filled it in, and forget it again
  lastOf(context).drop((one) => one === letter);
  await offer(context, page, isBack);
}

/** Another address may have the same form for another record, such as another client's tax return. There, the text can only be copied. */
const canRestore = ({ url }: Letter, page: Contents, fields: number[] = []): boolean =>
  fields.length > 0 && url === page.url;

const ACTS: Record<UnsavedAct, (context: ShellWindowContext, notice: Notice) => Promise<void>> = {
  async look(context, notice) {
    const { page, letter, looksAfter = 0 } = notice;
    const start = performance.now();
    if (start < looksAfter) return;
    const act = notice.isCopied ? 'find' : 'look';
    const remains = await page.call('unsaved-text', [letter.fields, act], { world: OWN_WORLD }).catch(() => null);
    const end = performance.now();
    notice.looksAfter = end + (end - start) * SHARE;
    const tabId = tabs.get(page)!;
    if (!remains || notices.of(context).get(tabId) !== notice) return;
    if (remains.isThere) return forget(context, (one) => one === letter);
    if (isOthers(context, letter)) return show(context, tabId, null);
    const can = canRestore(letter, page, remains.fields);
    if (can !== notice.canRestore) show(context, tabId, { ...notice, canRestore: can });
  },
  async restore(context, { page, letter }) {
    if (siteOf(letter.url) !== siteOf(page.url)) return;
    const remains = await page.call('unsaved-text', [letter.fields, 'restore'], { world: OWN_WORLD }).catch(() => null);
    if (!remains || !lastOf(context).has(letter)) return;
    const [given, left] = [true, false].map((isGiven) =>
      letter.fields.filter((_, index) => remains.fields.includes(index) === isGiven),
    ) as [WrittenField[], WrittenField[]];
    if (left.some(({ text }) => text.trim())) {
      lastOf(context).keep(letter, { fields: left });
      show(context, tabs.get(page)!, { page, letter, canRestore: false });
    } else forget(context, (one) => one === letter);

    const after = await page.call('unsaved-text', [given, 'settle'], { world: OWN_WORLD }).catch(() => null);
    if (!after || after.isThere || after.fields.length === 0) return;
    lastOf(context).keep({ ...letter, fields: after.fields.map((index) => given[index]!) });
    await offer(context, page);
  },
  async copy({ shell }, notice) {
    const { text, markup } = asCopied(notice.letter.fields);
    await shell.platform.clipboard.writeText(text, markup);
    notice.isCopied = true;
  },
  async close(context, { letter }) {
    forget(context, (one) => one === letter);
  },
};

/** Other windows may offer the same text in the same tab. */
function forget(context: ShellWindowContext, isMeant: (letter: Letter) => boolean): void {
  const { shell, identity } = context;
  lastOf(context).drop(isMeant);
  for (const window of shell.windows.ofIdentity(identity.id)) {
    const other = shell.contextOf(window);
    if (!other) continue;
    for (const { page, letter } of [...notices.of(other).values()]) if (isMeant(letter)) void offer(other, page);
  }
}

function show(context: ShellWindowContext, tabId: string, notice: Notice | null): void {
  const shown = notices.of(context);
  if (notice) shown.set(tabId, notice);
  else if (!shown.delete(tabId)) return;
  tellNotices(context);
}

function tellNotices(context: ShellWindowContext): void {
  const list = [...notices.of(context)].map(
    ([tabId, { letter, canRestore }]): UnsavedText => ({ tabId, words: firstWords(letter.fields), canRestore }),
  );
  context.send('vantle:unsaved-texts', list);
}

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
