/** A page's own "alert", "confirm" and "prompt", and whether it may be left, drawn over that page alone: other tabs stay usable. */
import { careFrom } from '../../shared/care.ts';
import { beginsText, type TimedKey } from '../../shared/page-key.ts';
import { TextElsewhere } from '../../shared/text-elsewhere.ts';
import { shortenSite } from '../../shared/web-address.ts';
import { sharedTime } from '../../shared/press-time.ts';
import { isPageCovered } from '../ui/page-covered.ts';
import { lastKept } from './keyboard/page-to-come.ts';
import { siteName } from '../ui/site-names.ts';
import './page-dialog.css';

/** How long a menu from which the question came may take to close and to give the focus back. */
const MENU_MS = 300;

/** `press` gives the page what was typed for it while it stood still. */
export type PageDialog = {
  kind: string;
  text: string;
  url: string;
  initial: string;
  press?: (key: TimedKey) => void;
};

/**
 * Asks whether to leave a page that has something to lose. Whoever presses a key without reading stays. `press` gets what is typed
 * meanwhile for the page that comes next.
 */
export const askToLeave = async (guest: HTMLElement, url = '', press?: PageDialog['press']): Promise<boolean> =>
  (await askOverPage(guest, { kind: 'leave', text: 'What you typed may be lost.', url, initial: '', press })) !== null;

/** Asks before a page is loaded again that answers a form. The form is sent again with it, and perhaps an order or a payment. */
export const askToResend = async (guest: HTMLElement): Promise<boolean> =>
  (await askOverPage(guest, {
    kind: 'resend',
    text: 'This page is the result of a form that you sent. Whatever the form did will be done again.',
    url: '',
    initial: '',
  })) !== null;

/** Answers with the text of a prompt, "" for a plain OK, and null for Cancel or a page that went away. */
export function askOverPage(
  guest: HTMLElement,
  { kind, text, url, initial, press }: PageDialog,
): Promise<string | null> {
  const { promise, resolve } = Promise.withResolvers<string | null>();
  const box = document.createElement('dialog');
  box.className = 'page-dialog';
  box.dataset.kind = kind;
  const form = document.createElement('form');
  form.method = 'dialog';
  const title = document.createElement('h2');
  const site = siteName(url);
  if (site) box.dataset.site = site.domain;
  title.textContent =
    kind === 'leave'
      ? 'Leave this page?'
      : kind === 'resend'
        ? 'Send the form again?'
        : `${site ? shortenSite(site) : 'This page'} says`;
  const words = document.createElement('p');
  words.textContent = text;
  const field = kind === 'prompt' ? document.createElement('input') : null;
  if (field) Object.assign(field, { className: 'field', value: initial, ariaLabel: text || title.textContent });
  // The focus begins at an answer, and who hears the window instead of seeing it must know to what.
  Object.assign(box, { ariaLabel: title.textContent, ariaDescription: text });
  const buttons = document.createElement('footer');
  if (kind === 'confirm' || kind === 'prompt') {
    const cancel = button('Cancel', 'no', false);
    // Enter in the field presses the form's first button that sends it, which must be OK.
    cancel.type = 'button';
    cancel.onclick = () => box.close('no');
    buttons.append(cancel);
  }
  if (kind === 'leave') buttons.append(button('Leave', 'yes', false), button('Stay', 'no', true));
  else if (kind === 'resend') buttons.append(button('Send again', 'yes', false), button('Cancel', 'no', true));
  else buttons.append(button('OK', 'yes', true));
  form.append(title, words, ...(field ? [field] : []), buttons);
  box.append(form);

  const typed = press && !field ? keepText(box) : []; // who is asked for a text writes it at once
  const end = (answer: string | null) => {
    for (const name of ['guest-closed', 'loadcommit']) guest.removeEventListener(name, gone);
    box.remove();
    guest.focus();
    resolve(answer);
    if (typed.some(({ key }) => beginsText(key))) for (const key of typed) press?.(key); // a mere Enter was too hasty an answer
  };
  const gone = (event: Event & { isTopLevel?: boolean }) => {
    if (event.isTopLevel !== false) end(null);
  };
  for (const name of ['guest-closed', 'loadcommit']) guest.addEventListener(name, gone);
  // The palette and menus keep the focus, and give it back when they close. A page within a dialog is not covered by the dialog.
  const takeFocus = () => {
    if (guest.closest('.dialog') || !isPageCovered())
      (field ?? buttons.querySelector<HTMLElement>('.primary'))?.focus();
  };
  // A menu that closes just now gives the focus back to the page, and pages that load out of sight take it. The question takes it
  // back.
  box.addEventListener('focusout', () =>
    setTimeout(() => {
      const { activeElement } = document;
      if (activeElement === document.body || activeElement === guest || !activeElement?.checkVisibility()) takeFocus();
    }),
  );
  box.addEventListener('close', () => end(box.returnValue === 'yes' ? (field?.value ?? '') : null));
  box.addEventListener('keydown', (event) => {
    if (event.key === 'Escape') box.close('no');
    if (!event.repeat || field) return;
    // A key that was held since before the question, such as the one that closes tabs, is no answer to it.
    event.preventDefault();
    event.stopPropagation();
  });
  guest.after(box); // in the frame of the page, so that it goes where the page goes
  box.show();
  takeFocus();
  setTimeout(() => {
    const { activeElement } = document;
    // Whoever types elsewhere by now has left the question behind: the rest of an address must not press its button.
    if (box.checkVisibility() && !box.contains(activeElement) && !activeElement?.matches('input, textarea'))
      takeFocus();
  }, MENU_MS);
  field?.select();
  return promise;
}

/** Keeps what is typed for the page in which the question has come up: a space in the midst of a text would press its button. */
function keepText(box: HTMLElement): TimedKey[] {
  const typed: TimedKey[] = [];
  const isLeaving = box.dataset.kind === 'leave'; // there a hasty Enter stays, and loses nothing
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

/** Where the keys belong while a page in this place waits for an answer. */
export const answerField = (place: HTMLElement): HTMLElement | null =>
  place.querySelector('.page-dialog .field') ?? place.querySelector('.page-dialog .primary');

/** A page that has put the question itself stands still until the answer. */
export const isStandingStill = (place: HTMLElement): boolean =>
  place.querySelector('.page-dialog:not([data-kind=leave], [data-kind=resend])') !== null;

/**
 * Whether a page is silent for a question's sake: its own, or one that a page of the same site has put in another tab. These share a
 * process, and stand still together.
 */
export const waitsForAnswer = (place: HTMLElement, url: string): boolean =>
  answerField(place) !== null ||
  [...document.querySelectorAll<HTMLElement>('.page-dialog[data-site]')].some(
    ({ dataset }) => dataset.site === siteName(url)?.domain,
  );

export const isAskedToLeave = (place: HTMLElement): boolean =>
  place.querySelector('.page-dialog[data-kind=leave]') !== null;

function button(label: string, value: string, isPrimary: boolean): HTMLButtonElement {
  return Object.assign(document.createElement('button'), {
    className: isPrimary ? 'button primary' : 'button',
    textContent: label,
    value,
  });
}
