/** What is remembered of a tab's history: its pages, the current one, scroll positions, and form values that the page has opted in. */
import { closedSafeUrl } from '../../shared/history-url.ts';
import type { Past } from '../../shared/past.ts';

/** `film`: which of the page's films was played last, and how many seconds of it. */
export type ClosedTabScroll = { x: number; y: number; film?: [position: number, seconds: number] };
export type ClosedFormControl = { ordinal: number; kind: 'text' | 'search' | 'url' | 'textarea'; value: string };
export type ClosedFormState = { url: string; controls: ClosedFormControl[] };
export type ClosedTabNavigation = {
  entries: string[];
  index: number;
  scroll?: (ClosedTabScroll | null)[];
  /** The form values of the entry at `index`. */
  form?: ClosedFormState;
};

const CLOSED_NAVIGATION_LIMIT = 20;
const CLOSED_BACK_LIMIT = 15;
const CLOSED_SCROLL_MAX = 10_000_000;
export const CLOSED_FORM_CONTROL_LIMIT = 12;
export const CLOSED_FORM_VALUE_LIMIT = 2048;
export const CLOSED_FORM_TOTAL_LIMIT = 8192;
export const CLOSED_FORM_ORDINAL_LIMIT = 127;
/** All control characters except tab, line feed, and carriage return. */
export const REFUSED_CONTROL = /[\u0000-\u0008\u000b\u000c\u000e-\u001f\u007f]/;

/** Records that the tab went to another address. Scroll positions in its other pages stay with their addresses. */
export function navigated(before: ClosedTabNavigation | undefined, { entries, index }: Past): ClosedTabNavigation {
  const places = new Map(before?.entries.map((url, position) => [url, before.scroll?.[position] ?? null]));
  const scroll = entries.map((url) => places.get(url) ?? null);
  const form = before?.form?.url === entries[index] ? before?.form : undefined;
  return { entries, index, ...(scroll.some(Boolean) && { scroll }), ...(form && { form }) };
}

export function normalizeClosedNavigation(value: unknown): ClosedTabNavigation | null {
  if (!isRecord(value) || !Array.isArray(value.entries)) return null;
  const offset = Math.max(
    0,
    Math.min(value.entries.length - CLOSED_NAVIGATION_LIMIT, Number(value.index) - CLOSED_BACK_LIMIT),
  );
  const entries = value.entries
    .slice(offset, offset + CLOSED_NAVIGATION_LIMIT)
    .map((entry) => (typeof entry === 'string' ? closedSafeUrl(entry) : null));
  if (!entries.every((entry) => entry !== null)) return null;
  const index = Number(value.index) - offset;
  const selected = entries[index];
  if (!Number.isInteger(index) || selected === undefined) return null;

  const given: unknown[] | null = Array.isArray(value.scroll) ? value.scroll.slice(offset) : null;
  const scroll = given && entries.map((_, position) => normalizeClosedTabScroll(given[position]));
  const form = normalizeClosedFormState(
    isRecord(value.form) && { ...value.form, url: closedSafeUrl(String(value.form.url)) },
    selected,
  );
  return { entries, index, ...(scroll?.some(Boolean) && { scroll }), ...(form && { form }) };
}

export function normalizeClosedTabScroll(value: unknown): ClosedTabScroll | null {
  if (!isRecord(value) || !Number.isFinite(value.x) || !Number.isFinite(value.y)) return null;
  const limit = (offset: unknown) => Math.min(CLOSED_SCROLL_MAX, Math.max(0, Math.round(offset as number)));
  const film = Array.isArray(value.film) && value.film.length === 2 && value.film.every(Number.isFinite) && value.film;
  return { x: limit(value.x), y: limit(value.y), ...(film && { film: [limit(film[0]), limit(film[1])] }) };
}

export function normalizeClosedFormState(value: unknown, expectedUrl: string): ClosedFormState | null {
  if (!isRecord(value) || value.url !== expectedUrl || !Array.isArray(value.controls)) return null;
  if (value.controls.length === 0 || value.controls.length > CLOSED_FORM_CONTROL_LIMIT) return null;
  if (!value.controls.every(isControl)) return null;
  const controls = value.controls.map(({ ordinal, kind, value: text }) => ({ ordinal, kind, value: text }));
  const total = controls.reduce((sum, control) => sum + control.value.length, 0);
  if (total > CLOSED_FORM_TOTAL_LIMIT || new Set(controls.map(({ ordinal }) => ordinal)).size < controls.length)
    return null;
  return { url: expectedUrl, controls: controls.sort((a, b) => a.ordinal - b.ordinal) };
}

function isControl(value: unknown): value is ClosedFormControl {
  return (
    isRecord(value) &&
    Number.isInteger(value.ordinal) &&
    (value.ordinal as number) >= 0 &&
    (value.ordinal as number) <= CLOSED_FORM_ORDINAL_LIMIT &&
    ['text', 'search', 'url', 'textarea'].includes(value.kind as string) &&
    typeof value.value === 'string' &&
    value.value.length > 0 &&
    value.value.length <= CLOSED_FORM_VALUE_LIMIT &&
    !REFUSED_CONTROL.test(value.value)
  );
}

const isRecord = (value: unknown): value is Record<string, unknown> => typeof value === 'object' && value !== null;
