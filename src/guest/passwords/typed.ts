/** The login that someone has typed into a form, or into a page without a form. */
import type { TypedLogin } from '../../shared/page-logins.ts';
import {
  fieldName,
  inputsOf,
  isByHand,
  isFor,
  isHiddenCode,
  isMarkedName,
  isSecret,
  namesIn,
  usernameOf,
} from './fields.ts';

const NAME = /user|login|mail|ident|account|phone/i;
const LONGEST_TITLE = 200;

export type Typed = TypedLogin & { field: HTMLInputElement };

export function typedLogin(scope: ParentNode): Typed | null {
  const passwords = inputsOf(scope).filter(
    (input) => isSecret(input) && !isHiddenCode(input) && !input.disabled && input.value.length > 1, // otherwise it is one box of a code
  );
  const [field, old] = newest(passwords);
  if (!field) return null;
  // The username may be carried over from the previous page, in a read-only field.
  const username = usernameOf(field, (input) => !input.disabled && input.value !== '')?.value ?? '';
  const [password, oldPassword] = [field.value, old?.value ?? ''];
  const byHand = isByHand(field);
  return { field, fieldName: fieldName(field), username, password, byHand, oldPassword, title: pageTitle() };
}

/** The username on a page that does not ask for the password yet, and whether the user signs in with it. */
export function typedName(scope: ParentNode): [name: string, isLogin: boolean] {
  const name = namesIn(scope).find((input) => input.value && isName(input));
  return name ? [name.value, name === loginName(scope)] : ['', false];
}

/** The field for the username if a login is all that there is to fill in, and not, for example, a customer's address. */
export function loginName(scope: ParentNode): HTMLInputElement | null {
  const [name, ...others] = namesIn(scope).filter((input) => input.checkVisibility());
  if (!name || others.length > 0 || scope.querySelector(LONG_TEXTS)) return null;
  if (scope.querySelector('[type=password]')) return name;
  return isName(name) && scope.querySelectorAll(CHOICES).length < 2 ? name : null;
}
const LONG_TEXTS = 'textarea, [contenteditable]';
/** A login may have one, such as "Remember me". More are settings, such as how many mails to show. */
const CHOICES = 'select, [type=checkbox], [type=radio]';

export const isName = (input: HTMLInputElement): boolean =>
  isMarkedName(input) || input.type === 'email' || NAME.test(`${input.id} ${input.name}`);

export const pageTitle = (): string => document.title.slice(0, LONGEST_TITLE);

/** The new password and the old one. If neither is marked, the new one is the one entered twice. */
function newest(passwords: HTMLInputElement[]): [HTMLInputElement?, HTMLInputElement?] {
  const isNew =
    passwords.find((input) => isFor(input, 'new-password')) ??
    passwords.find((input, at) => passwords.slice(at + 1).some(({ value }) => value === input.value)) ??
    passwords.at(-1);
  return [isNew, passwords.find((input) => input !== isNew && input.value !== isNew?.value)];
}
