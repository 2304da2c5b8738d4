/**
 * A page's own "alert", "confirm" and "prompt", whether it may be left, its server's login, and whether its link may open a program, drawn over
 * that page alone: other tabs stay usable.
 */
import { careFrom } from '../../shared/care.ts';
import type { AsideQuestions, LoginQuestion, ProgramQuestion, ServerLogin } from '../../shared/guest-wire.ts';
import { beginsText, type TimedKey } from '../../shared/page-key.ts';
import { TextElsewhere } from '../../shared/text-elsewhere.ts';
import { shortenSite } from '../../shared/web-address.ts';
import { sharedTime } from '../../shared/press-time.ts';
import { keepOutOfFullScreen } from '../ui/full-screen.ts';
import { isPageCovered } from '../ui/page-covered.ts';
import { DOUBLE_CLICK_MS } from '../ui/overlay/focus.ts';
import { letPressesThrough } from '../ui/overlay/second-press.ts';
import { keepTabInside } from '../ui/tab-key.ts';
import { setDockQuestion } from '../state/dock-status.ts';
import { navRef } from '../state/refs.ts';
import { lastKept } from './keyboard/page-to-come.ts';
import { questionHasEnded } from './keyboard/under-question.ts';
import { siteName } from '../ui/site-names.ts';
import './page-dialog.css';

/** How long the menu that triggered the question may take to close and return focus. */
const MENU_MS = 300;
/** The element's events when its page is closed, replaced, or has crashed. The engine's "loadcommit" also comes when only the address changes. */
const GONE = ['guest-closed', 'new-document', 'exit'];

/** `press` sends the page what was typed for it while it was paused. */
export type PageDialog = {
  kind: string;
  /** Otherwise, it follows from the kind or names the site. */
  title?: string;
  /** The answer that takes a click, beside Cancel. */
  yes?: string | undefined;
  text: string;
  url: string;
  initial: string;
  press?: (key: TimedKey) => void;
  /** There is no page to be seen below. */
  isAlone?: boolean;
  /** The page is hidden and has gone on. Its message stays, even if the page reloads itself. */
  isUnseen?: boolean;
};

/** Questions of our own, each with its two answers. A hasty key press means the second. */
const OWN: Record<string, { title: string; yes: string; no: string }> = {
  leave: { title: 'Leave this page?', yes: 'Leave', no: 'Stay' },
  reload: { title: 'Reload this page?', yes: 'Reload', no: 'Cancel' },
  resend: { title: 'Send the form again?', yes: 'Send again', no: 'Cancel' },
};
const LEAVING = ':is([data-kind=leave], [data-kind=reload])';
/** The questions for which the page does not wait. It can still be left, reloaded, or closed, and may then ask about that. */
const ASIDE = ':is([data-kind=login], [data-kind=program])';

/** Asks whether to leave or reload a page that has something to lose. */
export const askToLeave = async (guest: HTMLElement, { url = '', reloads = false } = {}): Promise<boolean> =>
  (await askOverPage(guest, {
    kind: reloads ? 'reload' : 'leave',
    text: 'Anything you have not saved may be lost.',
    url,
    initial: '',
  })) !== null;

/** The user has asked for something else meanwhile, and the open question now decides about that. */
export function askInstead(place: HTMLElement, { reloads }: { reloads: boolean }): void {
  const box = place.querySelector<HTMLElement>(`.page-dialog${LEAVING}`);
  if (!box) return;
  box.dataset.kind = reloads ? 'reload' : 'leave';
  const { title, yes, no } = OWN[box.dataset.kind]!;
  box.ariaLabel = title;
  box.querySelector('h2')!.textContent = title;
  for (const button of box.querySelectorAll('button')) button.textContent = button.value === 'yes' ? yes : no;
}

/**
 * Asks before reloading the response to a form. Reloading submits the form again, and perhaps an order or a payment. "missing": no
 * response came. "forgotten": it is no longer there. In both cases, a card says so in place of the page.
 */
export const askToResend = async (guest: HTMLElement, response?: 'missing' | 'forgotten'): Promise<boolean> =>
  (await askOverPage(guest, {
    kind: 'resend',
    text:
      response === 'missing'
        ? 'The site did not answer, but it may have received your form. Whatever the form did will be done again.'
        : 'This page is the result of a form that you sent. Whatever the form did will be done again.',
    url: '',
    initial: '',
    isAlone: response !== undefined,
  })) !== null;

/** Asks for the name and password that the page's server wants. Null for Cancel, or if the question has ended. */
export async function askForLogin(
  guest: HTMLElement,
  { message, detail, again }: LoginQuestion,
): Promise<ServerLogin | null> {
  const wrong = Object.assign(document.createElement('p'), {
    className: 'wrong',
    role: 'alert',
    textContent: 'Wrong username or password.',
  });
  const [name, secret] = ['Username', 'Password'].map((label) => {
    const field = textField(label);
    field.type = label === 'Password' ? 'password' : 'text';
    const row = document.createElement('label');
    row.append(label, field);
    return row;
  });
  const typed = (row: HTMLElement) => row.querySelector('input')!.value;
  name!.onkeydown = (event) => {
    if (event.key !== 'Enter' || typed(secret!)) return;
    event.preventDefault();
    secret!.querySelector('input')!.focus();
  };
  const question = { kind: 'login', title: message, text: detail, url: '', initial: '' };
  const answer = await askOverPage(guest, question, [...(again ? [wrong] : []), name!, secret!]);
  return answer === null ? null : { name: typed(name!), secret: typed(secret!) };
}

/** Asks whether a link may open another program, or says why it can't. A hasty key press means no. */
export const askForProgram = async (
  guest: HTMLElement,
  { message, detail = '', button: yes }: ProgramQuestion,
  press: (key: TimedKey) => void,
): Promise<true | null> => {
  const question = { kind: 'program', title: message, text: detail, url: '', initial: '', yes, press };
  return (await askOverPage(guest, question)) === null ? null : true;
};

/** Nobody needs the answer anymore. */
export const endAside = (guest: HTMLElement, kind: keyof AsideQuestions): void =>
  guest.parentElement?.querySelector<HTMLDialogElement>(`:scope > .page-dialog[data-kind=${kind}]`)?.close('no');

/**
 * Resolves to the text of a prompt, "" for a plain OK, and null for Cancel or a page that went away. `rows`: what is to be filled in, if that is
 * more than the text of a prompt.
 */
export function askOverPage(
  guest: HTMLElement,
  { kind, title: ownTitle, yes, text, url, initial, press, isAlone = false, isUnseen = false }: PageDialog,
  rows: HTMLElement[] = [],
): Promise<string | null> {
  const { promise, resolve } = Promise.withResolvers<string | null>();
  const box = document.createElement('dialog');
  box.className = 'page-dialog';
  box.classList.toggle('alone', isAlone);
  box.dataset.kind = kind;
  const form = document.createElement('form');
  form.method = 'dialog';
  const title = document.createElement('h2');
  const site = siteName(url);
  if (site) box.dataset.site = site.domain;
  const own = yes ? { title: ownTitle, yes, no: 'Cancel' } : OWN[kind];
  title.textContent = ownTitle ?? own?.title ?? `${site ? shortenSite(site) : 'This page'} says`;
  const words = document.createElement('p');
  words.textContent = text;
  const prompt = kind === 'prompt' ? textField(text || title.textContent) : null;
  if (prompt) prompt.value = initial;
  const field = prompt ?? rows.map((row) => row.querySelector('input')).find((input) => input) ?? null;
  // The focus begins at an answer, and who hears the window instead of seeing it must know to what.
  Object.assign(box, { role: 'alertdialog', ariaLabel: title.textContent, ariaDescription: text });
  const buttons = document.createElement('footer');
  if (kind === 'confirm' || kind === 'prompt' || kind === 'login') {
    const cancel = button('Cancel', 'no', false);
    // Enter in the field presses the form's first submit button, which must be OK.
    cancel.type = 'button';
    cancel.onclick = () => box.close('no');
    buttons.append(cancel);
  }
  if (own) buttons.append(button(own.yes, 'yes', false), button(own.no, 'no', true));
  else buttons.append(button(kind === 'login' ? 'Sign in' : 'OK', 'yes', true));
  form.append(title, words, ...(prompt ? [prompt] : rows), buttons);
  box.append(form);

  letPressesThrough();
  const shownAt = performance.now();
  // Unless it is the second half of a double-click, which has answered the last question or pressed the button that led here.
  const hearClick = (event: MouseEvent) => {
    if (event.detail < 2 || event.timeStamp - shownAt > DOUBLE_CLICK_MS) return;
    event.preventDefault();
    event.stopPropagation();
  };
  box.addEventListener('click', hearClick, true);
  const place = guest.closest<HTMLElement>('[data-tab-frame]');
  const tellDock = () =>
    place && setDockQuestion(place.dataset.tabFrame!, place.querySelector('.page-dialog') !== null);
  const returnsTo = isAlone && document.activeElement instanceof HTMLElement ? document.activeElement : guest;
  const noteEnd = box.matches(LEAVING) ? noteQuestion(box) : null;
  const typed = (press || noteEnd) && !field ? keepText(box) : []; // users type a prompt's answer right away
  const end = (answer: string | null) => {
    stopKeeping();
    for (const name of GONE) guest.removeEventListener(name, gone);
    const isTyped = typed.some(({ key }) => beginsText(key)); // an Enter on its own was too hasty an answer
    noteEnd?.(isTyped);
    const isInUse = box.contains(document.activeElement) || !navRef.current?.isElsewhere(guest);
    box.remove();
    tellDock();
    if (isInUse) returnsTo.focus();
    resolve(answer);
    if (isTyped) for (const key of typed) press?.(key);
  };
  const gone = ({ type, detail }: Event & { detail?: string }) => {
    const isReload = type === 'new-document' && URL.parse(detail ?? '')?.origin === URL.parse(url)?.origin;
    // The engine may load the page again if it can't open the link. The main process sees whether it is really left.
    const isKept = kind === 'program' ? type === 'new-document' : isUnseen && isReload;
    if (!isKept) end(null);
  };
  for (const name of GONE) guest.addEventListener(name, gone);
  // The palette and menus keep focus and return it when they close. A page inside a dialog is not covered by the dialog.
  const takeFocus = () => {
    if (navRef.current?.isElsewhere(guest)) return; // the user is typing in the other half of a split view
    if (guest.closest('.dialog') || !isPageCovered())
      (field ?? buttons.querySelector<HTMLElement>('.primary'))?.focus();
  };
  // A closing menu returns focus to the page, and pages loading in the background take it. The question takes it back.
  box.addEventListener('focusout', () =>
    setTimeout(() => {
      const { activeElement } = document;
      if (activeElement === document.body || activeElement === guest || !activeElement?.checkVisibility()) takeFocus();
    }),
  );
  // A click beside the question, or on its words, focuses the question itself, which can't use any keys.
  box.addEventListener('click', () => {
    if (document.activeElement === box && getSelection()?.isCollapsed !== false) takeFocus();
  });
  box.addEventListener('close', () => end(box.returnValue === 'yes' ? (field?.value ?? '') : null));
  box.addEventListener('keydown', (event) => {
    if (event.key === 'Escape' && box.matches(ASIDE)) event.stopPropagation(); // it would also stop the page, which goes on without an answer
    if (event.key === 'Escape') box.close('no');
    keepTabInside(event);
    if (!event.repeat || field) return;
    // A key held since before the question, such as the one that closes tabs, doesn't answer it.
    event.preventDefault();
    event.stopPropagation();
  });
  guest.after(box); // in the page's frame, so that it moves with the page
  box.open = true; // `show` would take the keyboard
  tellDock();
  const stopKeeping = keepOutOfFullScreen(() => box.checkVisibility());
  if (box.checkVisibility()) document.exitPointerLock();
  takeFocus();
  setTimeout(() => {
    const { activeElement } = document;
    // A user who is typing elsewhere by now has moved on: the rest of an address must not press the question's button.
    const isElsewhere = activeElement !== guest && activeElement?.matches('input, textarea, controlledframe');
    if (box.checkVisibility() && !box.contains(activeElement) && !isElsewhere) takeFocus();
  }, MENU_MS);
  field?.setSelectionRange(0, field.value.length); // `select` would take the keyboard
  return promise;
}

/** Notes since when the question has been open, and returns what to call at its end. */
function noteQuestion(box: HTMLElement): (isTyped: boolean) => void {
  const from = sharedTime();
  let until = from;
  for (const type of ['keydown', 'pointerdown'])
    box.addEventListener(type, ({ timeStamp }) => (until = sharedTime(timeStamp)), true);
  return (isTyped) => questionHasEnded({ place: box.parentElement, from, until, isTyped });
}

/** Keeps what is typed for the page when a question interrupts: a space in the middle of a text would press its button. */
function keepText(box: HTMLElement): TimedKey[] {
  const typed: TimedKey[] = [];
  const isLeaving = box.matches(LEAVING); // there, a hasty Enter stays and loses nothing
  let isMeant = (_pressedAt: number): boolean => isLeaving;
  if (!isLeaving)
    requestAnimationFrame((shownAt) => {
      isMeant = careFrom(shownAt);
    });
  const text = new TextElsewhere((pressedAt) => isMeant(pressedAt));
  text.go(lastKept());
  const keep = (event: KeyboardEvent) => {
    const key = text.take(event, false);
    if (!key) return;
    event.preventDefault();
    event.stopImmediatePropagation();
    typed.push({ key, time: sharedTime(event.timeStamp) });
  };
  box.addEventListener('keydown', keep, true);
  box.addEventListener('pointerdown', () => text.end(), true);
  return typed;
}

/** What gets the keys while there is a question over a page in this place. */
export const answerField = (place: HTMLElement): HTMLElement | null =>
  pageField(place) ?? place.querySelector('.page-dialog :is(.field, .primary)');

/** Whether a page in this place does nothing else until the question over it is answered. */
export const waitsItself = (place: HTMLElement): boolean => pageField(place) !== null;
const pageField = (place: HTMLElement): HTMLElement | null =>
  place.querySelector(`.page-dialog:not(${ASIDE}) .field`) ??
  place.querySelector(`.page-dialog:not(${ASIDE}) .primary`);

/** A page that asked the question itself is blocked until it is answered. */
export const isStandingStill = (place: HTMLElement): boolean => ownQuestion(place) !== null;
const ownQuestion = (place: HTMLElement): HTMLDialogElement | null =>
  place.querySelector(`.page-dialog:not(${LEAVING}, ${ASIDE}, [data-kind=resend])`);

/** Cancels such a question. Resolves once the page can go on. */
export function cancelQuestion(place: HTMLElement): Promise<void> | null {
  const box = ownQuestion(place);
  if (!box) return null;
  const { promise, resolve } = Promise.withResolvers<void>();
  box.addEventListener('close', () => resolve(), { once: true });
  box.close('no');
  return promise;
}

/**
 * Whether a page doesn't respond because of a question: its own, or one from a page of the same site in another tab. Such pages share a
 * process and are blocked together.
 */
export const waitsForAnswer = (place: HTMLElement, url: string): boolean =>
  answerField(place) !== null || questionsOf(url).length > 0;

/** The tab that has such a question where nobody sees it. */
export const hiddenQuestion = (url: string): string | undefined =>
  questionsOf(url)
    .find((box) => !box.checkVisibility())
    ?.closest<HTMLElement>('[data-tab-frame]')?.dataset.tabFrame;

const questionsOf = (url: string): HTMLElement[] =>
  [...document.querySelectorAll<HTMLElement>('.page-dialog[data-site]')].filter(
    ({ dataset }) => dataset.site === siteName(url)?.domain,
  );

export const isAskedToLeave = (place: HTMLElement): boolean => place.querySelector(`.page-dialog${LEAVING}`) !== null;

function textField(label: string): HTMLInputElement {
  const field = document.createElement('input');
  return Object.assign(field, { className: 'field', ariaLabel: label });
}

function button(label: string, value: string, isPrimary: boolean): HTMLButtonElement {
  return Object.assign(document.createElement('button'), {
    className: isPrimary ? 'button primary' : 'button',
    textContent: label,
    value,
  });
}
