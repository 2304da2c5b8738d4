/** Notices logins as they are sent off, so that the user can be asked whether to keep them, and fields for new passwords. */
import {
  LOGIN_SUBMITTED,
  LOGIN_TAKEN,
  LOGIN_TYPED,
  NAME_TYPED,
  SIGNUP_FIELD,
  type TypedLogin,
} from '../../shared/page-logins.ts';
import { isSecret, isSeen, noteTyped, signupField } from './fields.ts';
import { isName, type Typed, typedLogin, typedName } from './typed.ts';

/** A form never waits longer for the user's word. */
const WAIT_MS = 30_000;
/** So long a page may take to say whether the login was right. */
const ANSWER_MS = 15_000;
const LOOK_MS = 250;
const BUTTONS =
  'button, input[type=submit], input[type=button], input[type=image], [role=button], a:not([href]), a[href^="#"], a[href^="javascript:"]';

/** Such a button beside a password only lets it be read. Classes must say more: any button can be "visible". */
const SHOWS = /show|hide|reveal|toggle|visib|eye/i;
const SHOWS_BY_CLASS =
  /\beye\b|(show|hide|reveal|toggle|visib)[\w-]*(pass|pw)|(pass|pw)[\w-]*(show|hide|reveal|toggle|visib)/i;

export function watchLogins(): void {
  const goingOn = new WeakSet<HTMLFormElement>();
  let waits = false;
  let submits = 0;

  addEventListener(
    'submit',
    (event) => {
      submits++;
      const form = event.target;
      if (!event.isTrusted || !isOfPage() || !(form instanceof HTMLFormElement)) return;
      if (goingOn.delete(form) || waits || !navigator.userActivation.isActive) return; // a script can submit too
      const typed = typedLogin(form);
      if (!typed) return noteName(typedName(form));
      event.preventDefault();
      event.stopImmediatePropagation();
      waits = true;
      const goOn = () => {
        if (!waits) return;
        waits = false;
        clearTimeout(timer);
        goingOn.add(form);
        submitAgain(form, event.submitter);
      };
      const timer = setTimeout(goOn, WAIT_MS);
      quibHost.invoke(LOGIN_SUBMITTED, loginOf(typed)).then(goOn, goOn);
    },
    true,
  );

  // Pages without a form, or with one that they read by themselves. Most never see a login, and are not looked through.
  let isTyped = false;
  addEventListener(
    'input',
    (event) => {
      const field = event.composedPath()[0];
      if (!(field instanceof HTMLInputElement)) return;
      noteTyped(field);
      isTyped ||= isSecret(field) || isName(field);
    },
    true,
  );
  const sentOff = (event: Event) => {
    if (!isTyped || !isOfPage()) return;
    const scope = event.composedPath().find((place) => place instanceof HTMLFormElement) ?? document;
    const before = submits;
    const [typed, name] = [typedLogin(scope), typedName(scope)]; // now: the page may empty its fields
    setTimeout(() => {
      if (submits !== before || waits) return;
      if (!typed) return noteName(name);
      quibHost.send(LOGIN_TYPED, loginOf(typed));
      tellWhenTaken(typed.field);
    });
  };
  addEventListener(
    'click',
    (event) => {
      const target = event.composedPath()[0];
      if (!isTyped || !event.isTrusted || !(target instanceof Element)) return;
      const button = target.closest(BUTTONS) ?? (looksPressable(target) ? target : null);
      if (button && !onlyShows(button)) sentOff(event);
      else if (target.closest('a')) quibHost.send(LOGIN_TYPED, null); // whoever leaves by a link has not signed in
    },
    true,
  );
  addEventListener(
    'keydown',
    (event) => {
      if (event.isTrusted && event.key === 'Enter' && event.composedPath()[0] instanceof HTMLInputElement)
        sentOff(event);
    },
    true,
  );

  if (window.top === window) watchSignupFields();
}

function watchSignupFields(): void {
  let offered: HTMLInputElement | null = null;
  addEventListener(
    'focusin',
    () => {
      const field = isOfPage() && navigator.userActivation.isActive ? signupField() : null;
      const next = field?.value ? null : field;
      if (next === offered) return;
      offered = next;
      quibHost.send(SIGNUP_FIELD, next !== null);
    },
    true,
  );
}

const onlyShows = (button: Element): boolean =>
  SHOWS.test(`${button.id} ${button.ariaLabel} ${button.textContent}`) ||
  SHOWS_BY_CLASS.test(button.getAttribute('class') ?? '');

/** Some sites sign in with an element that only looks like a button. */
const looksPressable = (element: Element): boolean =>
  !element.closest('a, label, input, select') && getComputedStyle(element).cursor === 'pointer';

function noteName(name: string): void {
  if (name) quibHost.send(NAME_TYPED, name);
}

function tellWhenTaken(field: HTMLInputElement): void {
  const until = performance.now() + ANSWER_MS;
  const look = () => {
    if (!field.isConnected || !isSeen(field)) return quibHost.send(LOGIN_TAKEN);
    if (performance.now() < until) setTimeout(look, LOOK_MS);
  };
  setTimeout(look, LOOK_MS);
}

function submitAgain(form: HTMLFormElement, submitter: HTMLElement | null): void {
  try {
    HTMLFormElement.prototype.requestSubmit.call(form, submitter);
  } catch {
    HTMLFormElement.prototype.submit.call(form); // the button is gone, or belongs to another form now
  }
}

const loginOf = ({ username, password, oldPassword, title }: Typed): TypedLogin => ({
  username,
  password,
  oldPassword,
  title,
});

/** The page itself, or a frame of its own site. What is typed into frames of others is between them and the user. */
function isOfPage(): boolean {
  try {
    return location.protocol === 'https:' && window.top!.origin === origin;
  } catch {
    return false;
  }
}
