/**
 * Keeps what people type in pages, in case a page ends without their doing: its process or the whole engine crashes, it hangs and is
 * reloaded, its session has expired, or the system ends the browser. The tab then offers the text, and the user decides what to do with it:
 * sites show one record after another at the same address, so nothing is ever filled in unasked.
 */
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { type Contents, OWN_WORLD } from '../../platform/index.ts';
import type { UnsavedAct, UnsavedText } from '../../shared/bridge/writing.ts';
import { carriesAll, isCoded } from '../../shared/carried.ts';
import type { Sent } from '../../shared/guest-wire.ts';
import { ownDomainOf } from '../../shared/own-domain.ts';
import { LOGIN_TAKEN, LOGIN_TYPED, NAME_TYPED, type TypedLogin } from '../../shared/page-logins.ts';
import { SAME_PRESS_MS, sharedTime } from '../../shared/press-time.ts';
import { type Typing, WRITTEN_FIELDS, type WrittenField } from '../../shared/writing.ts';
import { dockScope } from '../dock/index.ts';
import {
  bringToFront,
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

/** How many requests of a page are remembered, in case one has saved the text just before the page went on. */
const MOST_SENT = 10;
/** In characters. Nobody misses less. */
const SHORT_TEXT = 12;

/** Looking for the text in long pages may take at most 1/`SHARE` of their time. */
const SHARE = 50;

const tabs = new WeakMap<Contents, string>();
/** Whom the site took the user for when they typed each text (`visitorOf`). */
const visitors = new WeakMap<Letter, Promise<string>>();
/** The tab's page under each popup. */
const below = new WeakMap<Contents, Contents>();
/** When the user has typed last in each page, and whether it asked for a login all along. */
const typings = new WeakMap<Contents, Typing>();
/**
 * `looksAfter`: until then, the page is left alone. `isCopied`: the user has the text, and probably pastes it. `isElsewhere`: nothing is lost,
 * another window has the text.
 */
type Notice = {
  page: Contents;
  letter: Letter;
  canRestore: boolean;
  isElsewhere: boolean;
  lackFrom?: number[] | undefined;
  looksAfter?: number;
  isCopied?: boolean;
};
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
/** Each port may be a site of its own, as on a computer at home, with other names for the same people. */
const serverOf = (url: string): string => URL.parse(url)?.host ?? '';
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
          if (context && member && isLogin) lastOf(context).signedIn(serverOf(frame.url), member);
        }),
      );
    ends.defer(
      channels.listen(LOGIN_TAKEN, 'guest', ({ contents }) => {
        const context = contents.window && contextOf(contents.window);
        const isAwaited = ({ awaits }: Letter) => awaits === 'page';
        if (
          context &&
          lastOf(context)
            .lostBy(tabOf(contents) ?? '')
            .some(isAwaited)
        )
          void offer(context, below.get(contents) ?? contents); // the page may go on without loading another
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
      const acts = notice?.isElsewhere ? ACTS_ELSEWHERE : ACTS;
      if (!notice || !Object.hasOwn(acts, String(act))) return false;
      await acts[act as UnsavedAct]?.(context, notice);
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

/**
 * A text that has gone to the server, or may have: the next page of the tab tells. `isSent`: with a form. `isReloaded`: the user gave it up,
 * but could not know that the page would ask for a login. `typing`: the last in its page. `leftAt`: when that was left, by the shared clock.
 */
type Open = { letter: Letter; isSent: boolean; isCut: boolean; isReloaded: boolean; typing?: Typing; leftAt: number };

function follow(context: ShellWindowContext, page: Contents): void {
  const last = lastOf(context);
  let way = { at: 0, url: '', byPage: false, isStep: false, sendsForm: false, isUnasked: false };
  let pressedAt = Number.NEGATIVE_INFINITY;
  let isNew = true;
  let isInterrupted = false;
  let here = '';
  let open: Open | null = null;
  /** What was in a form that no server has answered. It can be sent again. */
  let unsent: Letter | null = null;
  const answered = { refused: 0, taken: 0 };
  let uploads: Sent[] = [];
  /** What was left last, unless it was sent with a form. A busy browser may hear only later that a request had saved it. */
  let lately: Open | null = null;
  /** Who the site takes the user for, as it was when they began to type in this page. */
  let visitor: Promise<string> | undefined;

  /** The page has ended without the user's doing. */
  const lose = () => {
    const letter = last.openIn(page);
    if (!letter) return;
    last.keep(letter, { isOpen: false });
    const tab = below.get(page);
    if (tab) void offer(context, tab);
  };
  const judge = async (asked: Open) => {
    const { letter, isSent, isCut, isReloaded, typing } = asked;
    const isWanted = () => open === asked;
    const askedBefore = typing?.asksForLogin === true;
    const answer = await insist(page, isWanted, () => page.call('form-answer', [askedBefore], { world: OWN_WORLD }));
    if (!answer || !isWanted()) return;
    open = null;
    const wasRefused = answered.refused > Math.max(answered.taken, typing?.at ?? 0);
    const isLost = answer !== 'taken' && (isSent || isCut || wasRefused);
    if (answer === 'login' && letter.members && (isLost || isReloaded))
      last.keep(letter, { isLeft: false, awaits: 'name' });
    else if (isLost && !isReloaded) last.keep(letter, { isLeft: false });
    else forgetTaken(asked);
    const isSame = await isSameVisit(answer === 'taken' ? letter : null);
    void offer(context, below.get(page) ?? page, isSame);
  };
  const forgetTaken = (asked: Open) => {
    const { letter, isSent, isReloaded } = asked;
    if (isReloaded) last.drop((one) => one === letter);
    else if (isSent) forgetSent(letter);
    else forgetSaved((lately = asked));
  };
  /** A page that goes on as soon as its server has answered doesn't hear from us in time that its text is saved. */
  const forgetSaved = ({ letter, typing, leftAt }: Open) => {
    const since = uploads.filter(({ at }) => at + SAME_PRESS_MS > (typing?.at ?? 0) && at < leftAt);
    const isSaved = ({ text }: WrittenField) => since.some((sent) => carriesAll(sent.text, text));
    if (!last.has(letter) || !letter.fields.some(isSaved)) return;
    const fields = letter.fields.filter((field) => !isSaved(field));
    if (fields.some(({ text }) => text.trim().length >= SHORT_TEXT)) last.keep(letter, { fields });
    else last.drop((one) => one === letter);
  };
  /**
   * Whether someone who has come by a link is the one who left a text here: only if the site itself can't tell them apart. `latest`: what was
   * typed in the page before this one. The link may have led to the page itself, and then nobody had time to sign in.
   */
  const isSameVisit = async (latest: Letter | null = null) => {
    const { url } = page;
    const letter = last.lostBy(tabOf(page) ?? '').find((one) => one.isLeft && one.url === url);
    const before = letter && (await visitors.get(letter));
    if (before === undefined || (before === '' && letter !== latest)) return false;
    return before === (await visitorOf(page)) && page.url === url ? 'same-visit' : false;
  };
  /** Someone may paste the text, save it, and go on before we look for it in the page. */
  const forgetPasted = (saved: string) => {
    const { letter, isCopied } = notices.of(context).get(tabOf(page) ?? '') ?? {};
    if (isCopied && letter?.fields.every(({ text }) => carriesAll(saved, text)))
      forget(context, (one) => one === letter);
  };
  const forgetSent = (letter: Letter) => {
    const fields = letter.fields.filter(({ isAside }) => isAside);
    if (fields.length > 0) last.keep(letter, { fields });
    else last.drop((one) => one === letter);
  };

  page.on('written', () => {
    visitor ??= visitorOf(page);
    void insist(
      page,
      () => true,
      () => page.call('keep-writing', [], { world: OWN_WORLD }).then(() => true),
    );
  });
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
  page.on('answered', (sent) => {
    const { at, isRefused, isBeacon, text } = sent;
    if (!isRefused && text && !isCoded(text)) {
      uploads = [...uploads.slice(1 - MOST_SENT), sent];
      if (lately) forgetSaved(lately);
      forgetPasted(text);
    }
    if (isBeacon) return;
    const kind = isRefused ? 'refused' : 'taken';
    answered[kind] = Math.max(answered[kind], at);
  });
  page.on('navigation-start', ({ url, mainFrame, sameDocument, byPage, isStep = false, sendsForm = false }) => {
    if (!mainFrame || sameDocument) return;
    way = {
      at: sharedTime(),
      url,
      byPage,
      isStep,
      sendsForm,
      isUnasked: byPage && performance.now() - pressedAt > PRESS_MS,
    };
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
    const tabId = tabOf(page) ?? '';
    const offered = notices.of(context).get(tabId)?.letter;
    if (visitor || way.sendsForm)
      last.drop((one) => one.isLeft === true && one.tabId === tabId && one.url === left && one !== offered); // what was typed or sent there now takes its place
    here = url;
    if (open && !way.isUnasked) {
      forgetTaken(open); // the user has gone on from the answer
      open = null;
    }
    const typing = typings.get(page);
    if (letter && visitor && !visitors.has(letter)) visitors.set(letter, visitor); // the engine may have filled it in again for someone else
    visitor = undefined;
    if (letter && isInterrupted) last.keep(letter, { isOpen: false });
    else if (letter) {
      const isReloaded = !way.byPage && !way.isStep && letter.url === way.url;
      const isSent = way.sendsForm && !isReloaded && letter.fields.some(({ isAside }) => !isAside);
      last.keep(letter, { isOpen: false, isLeft: true });
      if (way.byPage || isReloaded)
        open = { letter, isSent, isCut: way.isUnasked, isReloaded, leftAt: way.at, ...(typing && { typing }) };
      if (isReloaded) pressedAt = Number.NEGATIVE_INFINITY; // it was meant for the page before
    }
    if (unsent && way.sendsForm && !way.byPage && last.has(unsent))
      open = {
        letter: unsent,
        isSent: true,
        isCut: false,
        isReloaded: false,
        leftAt: way.at,
        ...(typing && { typing }),
      };
    unsent = null;
    isNew = isInterrupted = false;
    if (open) void judge(open);
    else if (isBack) void offer(context, page, true);
    else void isSameVisit().then((isSame) => offer(context, page, isSame));
  });
}

/**
 * What tells the user from others at the site: the cookies that its scripts can't read. They change when someone signs in or out. Some sites
 * change them with every answer; there, we can't know. Empty if the site has none.
 */
async function visitorOf(page: Contents): Promise<string> {
  const cookies = await page.session.cookies.get({ url: page.url }).catch(() => []);
  const own = cookies.filter(({ httpOnly }) => httpOnly).map(({ name, value, path }) => [name, path, value].join('\n'));
  return own.sort().join('\n');
}

/**
 * Shows what the tab has lost, unless its page has it. `isBack`: the page was there before. "same-visit": the user has come back by a link, so
 * only this page offers the text.
 */
async function offer(
  context: ShellWindowContext,
  page: Contents,
  isBack: boolean | 'same-visit' = false,
): Promise<void> {
  const tabId = tabs.get(page);
  if (!tabId || page.destroyed || !page.url) return;
  const isFor = (letter: Letter) =>
    letter.isLeft
      ? isBack !== false && letter.url === page.url
      : letter.isOver === true || siteOf(letter.url) === siteOf(page.url);
  const lost = lastOf(context)
    .lostBy(tabId)
    .find((one) => isFor(one) && one.awaits !== 'name' && !isOthers(context, one));
  const isElsewhere = !lost;
  const isAway = (letter: Letter) => letter.url === page.url && letter.page?.window !== page.window;
  const letter = lost ?? lastOf(context).openBy(tabId).find(isAway);
  const shown = notices.of(context).get(tabId);
  const isShown = shown?.letter === letter && shown?.page === page && shown.isElsewhere === isElsewhere;
  if (isShown && (isElsewhere || isBack !== true)) return; // it looks again from time to time
  // After a step back, the engine may have filled in the text again. The notice stays until we know.
  const stays = isShown ? { ...shown, looksAfter: Number.POSITIVE_INFINITY } : undefined;
  show(context, tabId, stays ?? null);
  if (!letter) return;
  if (isElsewhere) return show(context, tabId, { page, letter, canRestore: false, isElsewhere });
  const { url } = page;
  const isWanted = () =>
    lastOf(context).has(letter) &&
    !letter.isOpen &&
    letter.awaits !== 'name' &&
    page.url === url &&
    notices.of(context).get(tabId) === stays;
  if (letter.awaits) {
    const answer = await insist(page, isWanted, () => page.call('form-answer', [false], { world: OWN_WORLD }));
    if (answer !== 'taken' || !isWanted()) return;
    lastOf(context).keep(letter, { awaits: undefined });
  }
  const remains = await insist(page, isWanted, () =>
    page.call('unsaved-text', [letter.fields, 'wait'], { world: OWN_WORLD }),
  );
  if (stays) stays.looksAfter = 0;
  if (!isWanted() || page.destroyed || isOthers(context, letter)) return;
  if (!remains?.isThere) {
    if (isBack !== 'same-visit') lastOf(context).keep(letter, { isLeft: false });
    const can = canRestore(letter, page, remains?.fields);
    const { lackFrom } = remains ?? {};
    return show(context, tabId, { ...stays, page, letter, isElsewhere, canRestore: can, lackFrom });
  }
  const since = lastOf(context).openIn(page);
  const isRefilled = remains.fields.length > 0;
  lastOf(context).drop((one) => one === (isRefilled ? since : letter)); // the page now reports what was typed since together with the rest
  if (isRefilled) lastOf(context).keep(letter, { page, isOpen: true, isLeft: false });
  await offer(context, page, isBack);
}

/** Another address may have the same form for another record, such as another client's tax return. There, the text can only be copied. */
const canRestore = ({ url }: Letter, page: Contents, fields: number[] = []): boolean =>
  fields.length > 0 && url === page.url;

type Acts = Partial<Record<UnsavedAct, (context: ShellWindowContext, notice: Notice) => Promise<void>>>;
const ACTS: Acts = {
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
    const { lackFrom } = remains;
    if (can !== notice.canRestore || String(lackFrom) !== String(notice.lackFrom))
      show(context, tabId, { ...notice, canRestore: can, lackFrom });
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
      show(context, tabs.get(page)!, { page, letter, isElsewhere: false, canRestore: false });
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

const ACTS_ELSEWHERE: Acts = {
  look: (context, { page }) => offer(context, page),
  async show({ shell }, { letter: { page } }) {
    if (!page?.window) return;
    (below.get(page) ?? page).show();
    bringToFront(page.window, shell.env);
  },
  async close(context, { page }) {
    show(context, tabs.get(page)!, null);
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
    ([tabId, { letter, canRestore, isElsewhere, lackFrom }]): UnsavedText => ({
      tabId,
      words: firstWords(letter.fields, lackFrom),
      canRestore,
      isElsewhere,
    }),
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
