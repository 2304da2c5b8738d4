/**
 * After the whole browser has stood still, as on a computer that wakes up, keys overtake a click that leads from a field of the frame into
 * a page. So what arrives late in such a field is remembered for a moment. Once we hear of the click, the page gets what was typed since.
 */
import { isPassed, MODIFIERS, passedOn, type TimedKey } from '../../../shared/page-key.ts';
import { LATE_MS, sharedTime } from '../../../shared/press-time.ts';

/** Longer than a click can be on its way. */
const KEPT_MS = 3000;

type Field = HTMLInputElement | HTMLTextAreaElement;
/** `text`: what was in the field before. */
type Late = TimedKey & { event: KeyboardEvent; field: Field; text: string };

let late: Late[] = [];
/** Until when we may still hear of an older click. */
let until = 0;

export function noteLate(event: KeyboardEvent): void {
  const now = performance.now();
  const { isTrusted, timeStamp, target } = event;
  if (now - timeStamp > LATE_MS) until = now + KEPT_MS;
  else if (now > until) return void (late = []);
  if (!isTrusted || isPassed(event) || MODIFIERS.has(event.key)) return;
  const field = textField(target);
  const key = event.key === 'Escape' ? null : passedOn(event);
  if (key && field) late.push({ key, time: sharedTime(timeStamp), event, field, text: field.value });
  else late = []; // the user has gone on
}

/** No page gets anything from a password's field, even if it claims to have been clicked earlier than it was. */
const textField = (target: EventTarget | null): Field | null =>
  target instanceof HTMLTextAreaElement || (target instanceof HTMLInputElement && target.type !== 'password')
    ? target
    : null;

/** The user has clicked in a page. Takes what they have typed since then out of the fields that they had left, and returns it. */
export function takeTypedSince(click: number): TimedKey[] {
  const typed = performance.now() < until ? late.filter(({ time }) => time > click) : [];
  late = [];
  const isInUse = ({ event, field, key }: Late) =>
    (document.hasFocus() && document.activeElement === field) || (event.defaultPrevented && key.key !== 'Enter');
  if (typed.some(isInUse)) return [];
  const before = new Map(typed.toReversed().map(({ field, text }) => [field, text]));
  for (const [field, text] of before) {
    field.setRangeText(text, 0, field.value.length, 'end');
    field.dispatchEvent(new Event('input', { bubbles: true }));
  }
  return typed.map(({ key, time }) => ({ key, time }));
}
