/** Finds the fields of a page again after it is reloaded, and knows the ones whose content must never be kept. */
import type { WrittenField } from '../../shared/writing.ts';
import {
  inputsOf,
  isFor,
  isHiddenCode,
  isSecret,
  noteTyped,
  ownDocuments,
  passwordsIn,
  usable,
} from '../passwords/fields.ts';
import { loginName } from '../passwords/typed.ts';
import { type Place, placeOf, textOf } from './written.ts';

const FIELDS = ['input', 'textarea', 'select'];
export const BOX = '[type=checkbox], [type=radio]';
const NAMES = ['name', 'aria-label', 'placeholder', 'data-placeholder'];
const NOT_WRITTEN = ['hidden', 'file', 'button', 'submit', 'reset', 'image', 'password'];
const SECRET_NAME =
  /passw|passphrase|passcode|pwd|secret|token|api.?key|private.?key|mnemonic|seed.?phrase|recovery|social.?sec|(?<![a-z])(pin|ssn|tan|iban)(?![a-z])/i;
/** A card number, or an API key in a common format. */
const SECRET_LINE =
  /^\s*((\d[ -]?){12,19}|(sk|pk|rk|ak|xox[abprs]|ghp|glpat)[-_][\w-]{12,}|eyJ[\w-]{8,}\.[\w-]{8,}\..*)\s*$/;
const SECRET_TEXT = /-----BEGIN [A-Z ]*PRIVATE KEY/;
/** Fields this short hold a code if they accept only digits. */
const LONGEST_CODE = 8;

/** All places in the page and its same-site frames, in document order. */
export function allPlaces(): Place[] {
  const found = new Set<Place>();
  const look = (root: ParentNode) => {
    for (const element of root.querySelectorAll<HTMLElement>('*')) {
      if (element.shadowRoot) look(element.shadowRoot);
      const isOne = FIELDS.includes(element.localName) || element.hasAttribute('contenteditable');
      const place = isOne ? placeOf(element) : null;
      if (place) found.add(place);
    }
  };
  for (const one of ownDocuments()) {
    if (one.designMode === 'on') found.add(one.body);
    else look(one);
  }
  return [...found];
}

/** Null unless it is certain which one is meant: rows of a table have the same fields, often with a number as their id. */
export function find({ called, id, label }: WrittenField, all: Place[]): Place | null {
  const alike = all.filter((place) => calledOf(place) === called && labelOf(place) === label && !isOfLogin(place));
  const named = /^\D+$/.test(id) ? alike.filter((place) => place.id === id) : [];
  const found = named.length > 0 ? named : alike;
  return found.length === 1 ? found[0]! : null;
}

/** Without numbers, which may count the letters, and without what is in the field. */
export function labelOf(place: Place): string {
  const root = place.getRootNode() as Document | ShadowRoot;
  const ids = place.getAttribute('aria-labelledby')?.split(/\s+/) ?? [];
  const labels = [...((place as HTMLInputElement).labels ?? []), ...ids.map((id) => root.getElementById?.(id))];
  const named = ['aria-label', 'placeholder'].map((name) => place.getAttribute(name)).find(Boolean) ?? '';
  const text = labels.map((label) => label?.textContent ?? '').join(' ') || named;
  return (text.replace(place.textContent, '').match(/\p{L}[\p{L}\p{M}'’-]*/gu) ?? []).join(' ').slice(0, LONGEST_LABEL);
}
const LONGEST_LABEL = 100;

/** Whether it is the field for the username in a login: nobody misses that, and it must not take the place of what they wrote before. */
export const isOfLogin = (place: Place): boolean =>
  place.localName === 'input' && loginName((place as HTMLInputElement).form ?? place.ownerDocument) === place;

export const calledOf = (place: Place): string => {
  const value = place.matches(BOX) ? place.getAttribute('value') : null;
  return [
    place.isContentEditable ? 'text' : place.localName,
    typeOf(place),
    value,
    ...NAMES.map((name) => place.getAttribute(name)),
  ].join('|');
};
const typeOf = (place: Place): string => (place.localName === 'input' ? (place as HTMLInputElement).type : '');

/** What a plain field contains, as it can be filled in again. */
export function valueOf(place: Place): string {
  if (place.matches(BOX)) return (place as HTMLInputElement).checked ? 'yes' : 'no';
  if (place.matches('select')) return chosen(place).join('\n');
  return textOf(place);
}
const chosen = (place: Place): string[] => [...(place as HTMLSelectElement).selectedOptions].map(({ value }) => value);

/** Some sites ask for the username first, and for the password on their next page. */
export const asksForLogin = (page: Document): boolean =>
  passwordsIn(page).length > 0 || inputsOf(page).some((input) => isFor(input, 'username') && usable(input));

/** Whether the text in this place is secret and must never be stored. */
export function isSecretPlace(place: Place): boolean {
  const names = [place.id, ...NAMES.map((name) => place.getAttribute(name) ?? '')]
    .join(' ')
    .replace(/(?<=[a-z\d])(?=[A-Z])/g, ' ');
  if (SECRET_NAME.test(names)) return true;
  if (!place.matches('input:not([type=checkbox], [type=radio], [type=range], [type=color])')) return false;
  const input = place as HTMLInputElement;
  noteTyped(input); // it may switch to plain text later
  const purpose = (input.getAttribute('autocomplete') ?? input.form?.getAttribute('autocomplete') ?? '').toLowerCase();
  return (
    NOT_WRITTEN.includes(input.type) ||
    isSecret(input) ||
    isHiddenCode(input) ||
    /(^|\s)(off|one-time-code|cc-\S+)(\s|$)/.test(purpose) ||
    input.maxLength === 1 ||
    (input.inputMode === 'numeric' && input.maxLength > 0 && input.maxLength <= LONGEST_CODE) ||
    getComputedStyle(input).getPropertyValue('-webkit-text-security') !== 'none'
  );
}

export const isSecretText = (place: Place, value: string): boolean =>
  (place.localName === 'input' ? SECRET_LINE : SECRET_TEXT).test(value);
