/** Notices logins as they are sent off, so that the user can be asked whether to keep them, and fields for new passwords. */
import {
  LOGIN_SUBMITTED,
  LOGIN_TAKEN,
  LOGIN_TYPED,
  NAME_TYPED,
  SIGNUP_FIELD,
  type TypedLogin,
} from '../../shared/page-logins.ts';
import { isSeen, signupField } from './fields.ts';
import { type Typed, typedLogin, typedName } from './typed.ts';

/** A form never waits longer for the user's word. */
const WAIT_MS = 30_000;
/** So long a page may take to say whether the login was right. */
const ANSWER_MS = 15_000;
const LOOK_MS = 250;
const BUTTONS =
  'button, input[type=submit], input[type=button], input[type=image], [role=button], a:not([href]), a[href^="#"], a[href^="javascript:"]';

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
      if (goingOn.delete(form) || waits) return;
      const typed = typedLogin(form);
      if (!typed) return noteName(form);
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

  // Pages without a form, or with one that they read by themselves.
  const sentOff = (scope: HTMLFormElement | Document) => {
    if (!isOfPage()) return;
    const before = submits;
    const typed = typedLogin(scope); // now: the page may empty its fields
    setTimeout(() => {
      if (submits !== before || waits) return;
      if (!typed) return noteName(scope);
      quibHost.send(LOGIN_TYPED, loginOf(typed));
      tellWhenTaken(typed.field);
    });
  };
  addEventListener(
    'click',
    (event) => {
      const target = event.isTrusted && event.composedPath()[0];
      const button = target instanceof Element && target.closest(BUTTONS);
      if (button) sentOff(button.closest('form') ?? document);
    },
    true,
  );
  addEventListener(
    'keydown',
    (event) => {
      const field = event.composedPath()[0];
      if (event.isTrusted && event.key === 'Enter' && field instanceof HTMLInputElement)
        sentOff(field.form ?? document);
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

function noteName(scope: HTMLFormElement | Document): void {
  const name = typedName(scope);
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
