/** Finds login fields as sites really build them, and fills them in a way that the site notices. */

import { isInSight } from './in-sight.ts';

const TEXTS = ['text', 'email', 'tel', ''];
/** Names of text fields near a password that are not for a username. */
const CODE = /captcha|(verification|security|sms).?code|token|search|coupon/i;
/** Masked fields that are not for passwords: card codes and one-time codes. */
const HIDDEN_CODE = /card.?(code|number)|captcha|(verification|security|sms|auth).?code/i;
/** Short enough to occur inside other words, such as "rootpass". */
const ONE_TIME = /one.?time|(?<![a-z])(t?otp|2fa|mfa)|(otp|2fa|mfa)(?![a-z])/i;
const CARD_CODE = /(?<![a-z])(cvv|cvc|csc)|(cvv|cvc|csc)(?![a-z])/i;
const SIGN_OUT = /(?<![a-z])(log|sign)[-_ ]?(out|off)(?![a-z])/i;
const SIGNUP = /new|confirm|repeat|verify|signup|sign-up|register|create/;
const CONFIRM = /confirm|repeat|verify/;
/** How long a field takes to appear from under its label. */
const UNCOVER_MS = 250;
/** How long a busy machine may take to start that animation. Hidden elements never animate. */
const BEGIN_MS = 3000;
const MOST_DOCUMENTS = 32;
const MOST_FRAMES = 64;

type Fields = { password: HTMLInputElement; username: HTMLInputElement | null };
type Fits = (input: HTMLInputElement) => boolean;
type NewFields = Fields & { confirmations: HTMLInputElement[] };

/** Whether the user can see the field and type into it. Otherwise, a site could collect data that they never meant to give. */
export function usable(input: HTMLInputElement): boolean {
  if (input.disabled || input.readOnly || !isSeen(input)) return false;
  const { width, height, right, bottom } = input.getBoundingClientRect();
  const view = input.ownerDocument.defaultView!;
  return width > 1 && height > 1 && right + view.scrollX > 0 && bottom + view.scrollY > 0;
}

export const isSeen = (element: Element): boolean =>
  element.checkVisibility({ opacityProperty: true, visibilityProperty: true });

/** Resolves once a field that was just focused or filled has had time to appear from under its label. */
export async function uncovered(): Promise<void> {
  await delay(UNCOVER_MS);
  const late = document.documentElement.getAnimations({ subtree: true }).filter(({ pending }) => pending);
  if (late.length === 0) return;
  await Promise.race([delay(BEGIN_MS), Promise.allSettled(late.map(({ ready }) => ready))]);
  await delay(UNCOVER_MS);
}

const delay = (ms: number) => new Promise<void>((resolve) => setTimeout(resolve, ms));

export function loginFields(document: Document): Fields | null {
  const passwords = passwordsIn(document);
  const focused = passwords.filter((input) => input === focusedIn(document));
  const password = [...focused, ...passwords].find(isInSight);
  return password ? { password, username: usernameOf(password, (input) => usable(input) && isInSight(input)) } : null;
}

export const passwordsIn = (document: Document, fits: Fits = usable): HTMLInputElement[] =>
  inputsOf(document).filter((input) => isPassword(input) && fits(input) && !isFor(input, 'new-password'));

/** The login fields of the page itself, or of the first same-site frame that has any. */
export function sameOriginLoginFields(): Fields | null {
  for (const found of ownDocuments()) {
    const fields = loginFields(found);
    if (fields) return fields;
  }
  return null;
}

/**
 * Whether the page asks again for a login that was typed into a field with this name, at this path. Account pages also ask for passwords:
 * to change them, or before critical steps. Only reads the page, without scrolling it.
 */
export function asksAgain(name: string, path: string): boolean {
  const asked = ownDocuments().flatMap((found) => passwordsIn(found).filter(standsAlone));
  const isSame = asked.some((input) => fieldName(input) === name);
  if (isSame && location.pathname === path) return true;
  return !offersSignOut() && (isSame || asked.some((input) => usernameOf(input, usable) !== null));
}

export const fieldName = ({ name, id }: HTMLInputElement): string => name || id;

/** Whether it is the only password field in its form: forms for changing a password have several. */
const standsAlone = (field: HTMLInputElement): boolean =>
  inputsOf(field.form ?? field.ownerDocument).filter((input) => isPassword(input) && usable(input)).length === 1;

const offersSignOut = (): boolean =>
  [...document.querySelectorAll('a, button, form, [role=menuitem]')].some((element) => {
    const address = element.getAttribute('href') ?? element.getAttribute('action') ?? '';
    return SIGN_OUT.test(element.localName === 'form' ? address : `${address} ${element.textContent.slice(0, 100)}`);
  });

export function ownDocuments(): Document[] {
  const documents = [document];
  let frames = 0;
  for (const found of documents) {
    for (const frame of found.querySelectorAll<HTMLIFrameElement>('iframe, frame')) {
      if (documents.length >= MOST_DOCUMENTS || ++frames > MOST_FRAMES) break;
      const { width, height } = frame.getBoundingClientRect();
      const inside = ownDocumentOf(frame);
      if (inside && width > 1 && height > 1 && isSeen(frame)) documents.push(inside);
    }
  }
  return documents;
}

/** The field for a new password, along with its confirmation fields. */
export function newPasswordFields(given?: HTMLInputElement, fits: Fits = usable): NewFields | null {
  const all = inputsOf(document).filter((input) => isPassword(input) && fits(input));
  const password = given
    ? all.find((input) => input === given)
    : (all.find((input) => input === focusedIn(document)) ??
      all.find((input) => isFor(input, 'new-password')) ??
      all[0]);
  if (!password) return null;
  const confirmations = all.filter(
    (input) =>
      input !== password &&
      input.form === password.form &&
      (isFor(input, 'new-password') || CONFIRM.test(`${input.id} ${input.name}`.toLowerCase())),
  );
  return { password, confirmations, username: usernameOf(password, usable) };
}

/** The focused field, if it is for a new password. */
export function signupField(fits: Fits = usable): HTMLInputElement | null {
  const field = focusedIn(document);
  if (!(field instanceof HTMLInputElement) || !isPassword(field) || !fits(field)) return null;
  if (isFor(field, 'current-password')) return null;
  const beside = inputsOf(field.form ?? document).filter((input) => isPassword(input) && fits(input));
  const { id, name, autocomplete, form } = field;
  const hint = [id, name, autocomplete, form?.getAttribute('id'), form?.getAttribute('name')].join(' ').toLowerCase();
  return beside.length > 1 || SIGNUP.test(hint) ? field : null;
}

/** The field marked as the username, or else the last one before the password. */
export function usernameOf(password: HTMLInputElement, fits: Fits): HTMLInputElement | null {
  const fields = namesIn(password.form ?? password.ownerDocument).filter(fits);
  const isBefore = (input: HTMLInputElement) =>
    (input.compareDocumentPosition(password) & Node.DOCUMENT_POSITION_FOLLOWING) !== 0;
  return fields.find(isMarkedName) ?? fields.filter(isBefore).at(-1) ?? null;
}

export const namesIn = (scope: ParentNode): HTMLInputElement[] =>
  inputsOf(scope).filter(
    (input) =>
      TEXTS.includes(input.type) && !isSecret(input) && ![CODE, ONE_TIME].some((kind) => kind.test(namesOf(input))),
  );

const secrets = new WeakSet<HTMLInputElement>();
/** Whether the field holds a password, even while the site shows it as plain text. */
export const isSecret = (input: HTMLInputElement): boolean =>
  input.type === 'password' || secrets.has(input) || isFor(input, 'current-password') || isFor(input, 'new-password');
const typed = new WeakMap<HTMLInputElement, string>();
export function noteTyped(input: HTMLInputElement, byHand = false): void {
  if (input.type === 'password') secrets.add(input);
  if (byHand) typed.set(input, input.value);
}
export const isByHand = (input: HTMLInputElement): boolean => typed.get(input) === input.value;

/** A single-character field is one box of a masked code, not a password. */
const isPassword = (input: HTMLInputElement): boolean =>
  input.type === 'password' && input.maxLength !== 1 && input.size !== 1 && !isHiddenCode(input);
export const isHiddenCode = (input: HTMLInputElement): boolean =>
  !/current-password|new-password/.test(input.autocomplete) &&
  [HIDDEN_CODE, ONE_TIME, CARD_CODE].some((kind) => kind.test(namesOf(input)));

/** Every name that the site gives the field, with "userOtp" split into two words. */
const namesOf = ({ id, name, autocomplete }: HTMLInputElement): string =>
  `${id} ${name} ${autocomplete}`.replace(/(?<=[a-z\d])(?=[A-Z])/g, ' ');

export const isMarkedName = (input: HTMLInputElement): boolean => isFor(input, 'username') || isFor(input, 'email');

export const isFor = (input: HTMLInputElement, purpose: string): boolean =>
  input.autocomplete.toLowerCase().split(/\s+/).includes(purpose);

/** All input fields, including those in the site's custom elements, where they have no form. */
export function inputsOf(scope: ParentNode): HTMLInputElement[] {
  const found: HTMLInputElement[] = [];
  for (const element of scope.querySelectorAll('*')) {
    if (element.localName === 'input') found.push(element as HTMLInputElement);
    else if (element.shadowRoot) found.push(...inputsOf(element.shadowRoot));
  }
  return found;
}

/** The focused field, however deeply nested. */
export function focusedIn(root: Document | ShadowRoot): Element | null {
  const { activeElement } = root;
  return activeElement?.shadowRoot ? focusedIn(activeElement.shadowRoot) : activeElement;
}

/** Fills the field through its setter and fires both events, since sites keep their own copy of the text. */
export function setValue(input: HTMLInputElement, value: string): void {
  input.value = value;
  for (const type of ['input', 'change']) input.dispatchEvent(new Event(type, { bubbles: true, composed: true }));
}

function ownDocumentOf(frame: HTMLIFrameElement): Document | null {
  try {
    return frame.contentWindow?.origin === origin ? frame.contentDocument : null;
  } catch {
    return null; // of another site
  }
}
