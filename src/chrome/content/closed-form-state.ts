/**
 * Scripts that read and restore the form values that a page has marked as safe to restore. They run as text, in our own world of the
 * page's main frame, so each function has to stand alone and gets its rules as an argument.
 */
import { SENSITIVE_KEY_SOURCE } from '../../shared/history-url.ts';
import {
  CLOSED_FORM_CONTROL_LIMIT,
  CLOSED_FORM_ORDINAL_LIMIT,
  CLOSED_FORM_TOTAL_LIMIT,
  CLOSED_FORM_VALUE_LIMIT,
  type ClosedFormControl,
  type ClosedFormState,
  REFUSED_CONTROL,
} from '../state/closed-navigation.ts';

const SENSITIVE_WORD = [
  'pass',
  'pwd',
  'secret',
  'token',
  'auth',
  'login',
  'sign.?in',
  'credential',
  'user.?name',
  'one.?time',
  'otp',
  'cvv',
  'cvc',
  'card',
  'credit',
  'debit',
  'payment',
  'checkout',
  'billing',
  'iban',
  'routing',
  'bank',
  'account',
  'ssn',
  'social.?security',
  'tax.?id',
  '(?:^|[-_\\s])(?:pin|cc)(?=$|[-_\\s])',
].join('|');

const CREDENTIAL_SHAPE = [
  '(?:\\d[ -]?){12,19}',
  'bearer\\s',
  '-----BEGIN ',
  'eyJ[\\w-]{8,}\\.[\\w-]{8,}\\.',
  '\\b(?:sk|pk|rk|ak|xox[abprs]|glpat)-[\\w-]{12,}',
].join('|');

const rules = {
  word: SENSITIVE_WORD,
  credential: CREDENTIAL_SHAPE,
  key: SENSITIVE_KEY_SOURCE,
  control: REFUSED_CONTROL.source,
  ordinals: CLOSED_FORM_ORDINAL_LIMIT + 1,
  controls: CLOSED_FORM_CONTROL_LIMIT,
  length: CLOSED_FORM_VALUE_LIMIT,
  total: CLOSED_FORM_TOTAL_LIMIT,
};
type Rules = typeof rules;
type Field = { element: HTMLInputElement | HTMLTextAreaElement; kind: ClosedFormControl['kind'] };

export const buildClosedFormCaptureScript = (): string => call(capture, null);
export const buildClosedFormRestoreScript = (state: ClosedFormState): string => call(restore, state);

function call(
  task: (fieldAt: (ordinal: number) => Field | null, rules: Rules, state: never) => unknown,
  state: ClosedFormState | null,
): string {
  const json = (value: unknown) => JSON.stringify(value).replaceAll('<', '\\u003c');
  return `(${task})((${fieldFinder})(${json(rules)}), ${json(rules)}, ${json(state)})`;
}

/**
 * Returns a function that finds a form control by its position in the document, if its value may be kept. On sensitive pages, it finds
 * none.
 */
function fieldFinder(rules: Rules): (ordinal: number) => Field | null {
  const word = new RegExp(rules.word, 'i');
  const isSensitivePage =
    word.test(location.pathname) || [...new URLSearchParams(location.search).keys()].some((key) => word.test(key));
  if (window !== window.top || isSensitivePage) return () => null;
  const elements = document.querySelectorAll<HTMLInputElement | HTMLTextAreaElement>('input, textarea');
  return (ordinal) => {
    const element = elements[ordinal];
    if (!element) return null;
    const kind = element.localName === 'textarea' ? 'textarea' : (element.getAttribute('type') || 'text').toLowerCase();
    if (kind !== 'textarea' && kind !== 'text' && kind !== 'search' && kind !== 'url') return null;
    const autocomplete = (element.getAttribute('autocomplete') || '').trim().toLowerCase();
    if (
      element.getAttribute('data-quib-restore') !== 'safe' ||
      element.disabled ||
      element.readOnly ||
      autocomplete === 'off'
    )
      return null;
    const about = ['id', 'name', 'placeholder', 'aria-label', 'inputmode'].map((name) => element.getAttribute(name));
    const description = [...about, autocomplete, element.form?.getAttribute('action')].filter(Boolean).join(' ');
    return word.test(description) ? null : { element, kind };
  };
}

function capture(fieldAt: (ordinal: number) => Field | null, rules: Rules): ClosedFormState | null {
  const credential = new RegExp(rules.credential, 'i');
  const refused = new RegExp(rules.control);
  const key = new RegExp(rules.key, 'i');
  const isSafeAddress = (value: string) => {
    const url = URL.parse(value);
    return !!url && !url.username && !url.password && ![...url.searchParams.keys()].some((name) => key.test(name));
  };
  const controls: ClosedFormControl[] = [];
  let total = 0;
  for (let ordinal = 0; ordinal < rules.ordinals && controls.length < rules.controls; ordinal++) {
    const field = fieldAt(ordinal);
    const value = field ? field.element.value : '';
    if (!field || !value || value.length > rules.length || total + value.length > rules.total) continue;
    if (refused.test(value) || credential.test(value) || (field.kind === 'url' && !isSafeAddress(value))) continue;
    total += value.length;
    controls.push({ ordinal, kind: field.kind, value });
  }
  return controls.length > 0 ? { url: location.href, controls } : null;
}

/** Restores the saved values and returns whether it could restore all. Stops at the first control that no longer fits. */
function restore(fieldAt: (ordinal: number) => Field | null, _rules: Rules, state: ClosedFormState): boolean {
  if (location.href !== state.url) return false;
  for (const { ordinal, kind, value } of state.controls) {
    const field = fieldAt(ordinal);
    if (!field || field.kind !== kind) return false;
    // The page may have overridden the property on the element.
    const owner = kind === 'textarea' ? HTMLTextAreaElement : HTMLInputElement;
    Object.getOwnPropertyDescriptor(owner.prototype, 'value')!.set!.call(field.element, value);
  }
  return true;
}
