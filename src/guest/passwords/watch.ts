/**
 * Notices when a login is sent, so that the user can be asked whether to save it, and when a page has a field for a new password. Pages
 * never wait for the answer, and none of their own steps is delayed.
 */
import { LOGIN_TAKEN, LOGIN_TYPED, NAME_TYPED, SIGNUP_FIELD, type TypedLogin } from '../../shared/page-logins.ts';
import { hearSent } from '../sent.ts';
import { isSecret, isSeen, noteTyped, signupField, uncovered } from './fields.ts';
import { isName, type Typed, typedLogin, typedName } from './typed.ts';

/** How long a page may take to show whether the login was correct. */
const ANSWER_MS = 15_000;
const LOOK_MS = 250;
/** The engine may report a request only after the page has handled its response. */
const LATE_MS = 2000;
const MOST_REQUESTS = 100;
const BUTTONS =
  'button, input[type=submit], input[type=button], input[type=image], [role=button], a:not([href]), a[href^="#"], a[href^="javascript:"]';

/** Such a button next to a password only reveals it. Class names must be more specific: any button can be "visible". */
const SHOWS = /show|hide|reveal|toggle|visib|eye/i;
const SHOWS_BY_CLASS =
  /\beye\b|(show|hide|reveal|toggle|visib)[\w-]*(pass|pw)|(pass|pw)[\w-]*(show|hide|reveal|toggle|visib)/i;
const GIVES_UP = /^\W*(cancel|close|dismiss|back|not now|no,? thanks|forgot)\b/i;

export function watchLogins(): void {
  // Set once the user has typed into a login. On most pages that never happens, so they are not searched for logins without a form.
  let isTyped = false;
  let submits = 0;
  addEventListener(
    'input',
    (event) => {
      const field = event.composedPath()[0];
      if (!(field instanceof HTMLInputElement)) return;
      noteTyped(field, event.isTrusted);
      if (isTyped || !(isSecret(field) || isName(field))) return;
      isTyped = true;
      hearRequests();
    },
    true,
  );

  addEventListener(
    'submit',
    (event) => {
      submits++;
      const form = event.target;
      if (!event.isTrusted || !isOfPage() || !(form instanceof HTMLFormElement)) return;
      if (!navigator.userActivation.isActive) return; // scripts can submit, too
      const typed = typedLogin(form);
      if (typed || isTyped) quibHost.send(LOGIN_TYPED, typed && loginOf(typed)); // right away: the page may be gone in a moment
      if (!typed) return noteName(...typedName(form));
      const since = performance.now();
      // The main process is told about new documents in the page itself, but not in its frames.
      if (window.top !== window) addEventListener('pagehide', () => quibHost.send(LOGIN_TAKEN), { once: true });
      setTimeout(() => {
        // The page sends the login with a script, or rejects it.
        if (event.defaultPrevented) tellWhenTaken(typed.field, since, location.href);
        else if (opensWindow(form, event.submitter))
          quibHost.send(LOGIN_TAKEN); // the form opens another window, and this page stays as it is
        else tellWhenTaken(typed.field);
      });
    },
    true,
  );

  const pressed = (event: Event) => {
    if (!isTyped || !isOfPage()) return;
    const scope = event.composedPath().find((place) => place instanceof HTMLFormElement) ?? document;
    const before = submits;
    const [typed, named] = [typedLogin(scope), typedName(scope)]; // right away: the page may clear its fields
    const since = performance.now();
    const onlyLed = watchLeaving();
    setTimeout(() => {
      const isLink = onlyLed();
      if (submits !== before) return;
      if (!typed) return noteName(...named);
      quibHost.send(LOGIN_TYPED, isLink ? null : loginOf(typed));
      if (!isLink) tellWhenTaken(typed.field, since);
    });
  };
  addEventListener(
    'click',
    (event) => {
      const target = event.composedPath()[0];
      if (!isTyped || !event.isTrusted || !(target instanceof Element)) return;
      const button = target.closest(BUTTONS) ?? (looksPressable(target) ? target : null);
      // Canceling, or leaving through a link, is not a sign-in.
      if (button ? givesUp(button) : target.closest('a')) quibHost.send(LOGIN_TYPED, null);
      else if (button && !onlyShows(button)) pressed(event);
    },
    true,
  );
  addEventListener(
    'keydown',
    (event) => {
      if (event.isTrusted && event.key === 'Enter' && event.composedPath()[0] instanceof HTMLInputElement)
        pressed(event);
    },
    true,
  );

  if (window.top === window) watchSignupFields();
}

function watchSignupFields(): void {
  let offered: HTMLInputElement | null = null;
  let looks = 0;
  const focused = async () => {
    const isAsked = location.protocol === 'https:' && isOfPage() && navigator.userActivation.isActive;
    const own = ++looks;
    look(isAsked);
    if (!isAsked || offered) return;
    await uncovered(); // a field under a floating label only becomes visible now
    if (own === looks) look(true);
  };
  addEventListener('focusin', focused, true);
  // The offer disappears after a while. If the user clicks the field again, or returns to it from elsewhere on the page, we offer it again.
  addEventListener(
    'mousedown',
    ({ isTrusted }) => {
      if (!isTrusted || !offered) return;
      offered = null;
      quibHost.send(SIGNUP_FIELD, false);
      setTimeout(focused);
    },
    true,
  );
  function look(isAsked: boolean) {
    const field = isAsked ? signupField() : null;
    const next = field?.value ? null : field;
    if (next === offered) return;
    offered = next;
    quibHost.send(SIGNUP_FIELD, next !== null);
  }
}

const onlyShows = (button: Element): boolean =>
  SHOWS.test(`${button.id} ${button.ariaLabel} ${button.textContent}`) ||
  SHOWS_BY_CLASS.test(button.getAttribute('class') ?? '');

const givesUp = (button: Element): boolean =>
  GIVES_UP.test(button.ariaLabel ?? '') || GIVES_UP.test(button.textContent) || button.getAttribute('type') === 'reset';

/** Some sites sign in with an element that only looks like a button. */
const looksPressable = (element: Element): boolean =>
  !element.closest('a, label, input, select') && getComputedStyle(element).cursor === 'pointer';

function opensWindow(form: HTMLFormElement, submitter: HTMLElement | null): boolean {
  const target = submitter?.getAttribute('formtarget') ?? form.target;
  const isHere = /^(_self|_top|_parent)?$/i.test(target);
  return !isHere && !document.querySelector(`iframe[name="${CSS.escape(target)}"]`);
}

function noteName(name: string, isLogin: boolean): void {
  if (name) quibHost.send(NAME_TYPED, name, isLogin);
}

/** Detects whether a click navigated right away without submitting a form: a link that looks like a button. */
function watchLeaving(): () => boolean {
  let onlyLeads = false;
  const hear = ({ formData, destination }: NavigateEvent) => {
    onlyLeads = !formData && !destination.sameDocument;
  };
  navigation.addEventListener('navigate', hear);
  return () => {
    navigation.removeEventListener('navigate', hear);
    return onlyLeads;
  };
}

/** When the page's successful requests were sent. */
let requests: number[] = [];
let isHearing = false;

/** Starts with the first letter of a login, since right after a click it could be too late. */
function hearRequests(): void {
  if (isHearing) return;
  isHearing = true;
  hearSent(({ at, isRefused }) => {
    if (!isRefused) requests = [...requests.slice(-MOST_REQUESTS), at];
  });
}

/**
 * Reports that the page has accepted the login once its field is gone. Closing a dialog removes it too, so with `since`, a server must also
 * have accepted a request in the meantime. Leaving the `address` that the page had after submitting counts as well.
 */
function tellWhenTaken(field: HTMLInputElement, since?: number, address = ''): void {
  hearRequests();
  let until = performance.now() + ANSWER_MS;
  let gone: number | null = null;
  const look = () => {
    const now = performance.now();
    if (gone === null && (!field.isConnected || !isSeen(field))) {
      gone = now;
      until = now + LATE_MS;
    }
    const hasAsked = since === undefined || requests.some((at) => at >= since && at <= gone!);
    const isTaken = gone !== null && (hasAsked || (address !== '' && location.href !== address));
    if (isTaken) quibHost.send(LOGIN_TAKEN);
    if (!isTaken && now < until) setTimeout(look, LOOK_MS);
  };
  setTimeout(look, LOOK_MS);
}

const loginOf = ({ field, ...login }: Typed): TypedLogin => login;

/** Whether this is the page itself or a frame of its own site. We ignore what users type into other sites' frames. */
function isOfPage(): boolean {
  try {
    return window.top!.origin === origin;
  } catch {
    return false;
  }
}
