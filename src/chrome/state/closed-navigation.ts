/** What is remembered of a tab's way: its pages, the one it shows, scroll positions and opted-in form values. */
import { historySafeUrl } from '../../shared/history-url.ts';

export type ClosedTabScroll = { x: number; y: number };
export type ClosedFormControl = { ordinal: number; kind: 'text' | 'search' | 'url' | 'textarea'; value: string };
export type ClosedFormState = { url: string; controls: ClosedFormControl[] };
export type ClosedTabNavigation = {
  entries: string[];
  index: number;
  scroll?: (ClosedTabScroll | null)[];
  /** Belongs to the entry at `index`. */
  form?: ClosedFormState;
};

export const CLOSED_NAVIGATION_LIMIT = 20;
const CLOSED_SCROLL_MAX = 10_000_000;
export const CLOSED_FORM_CONTROL_LIMIT = 12;
export const CLOSED_FORM_VALUE_LIMIT = 2048;
export const CLOSED_FORM_TOTAL_LIMIT = 8192;
export const CLOSED_FORM_ORDINAL_LIMIT = 127;
/** All but tab, line feed and carriage return. */
export const REFUSED_CONTROL = /[\u0000-\u0008\u000b\u000c\u000e-\u001f\u007f]/;

/** The tab went to `url`: one step back, one forward, or a new branch. */
export function navigated(navigation: ClosedTabNavigation | undefined, url: string): ClosedTabNavigation {
  if (!navigation) return { entries: [url], index: 0 };
  const { entries, index, scroll } = navigation;
  if (entries[index] === url) return navigation;
  if (entries[index - 1] === url) return { entries, index: index - 1, scroll };
  if (entries[index + 1] === url) return { entries, index: index + 1, scroll };
  const kept = [...entries.slice(0, index + 1), url].slice(-CLOSED_NAVIGATION_LIMIT);
  return {
    entries: kept,
    index: kept.length - 1,
    scroll: scroll && [...scroll.slice(0, index + 1), null].slice(-CLOSED_NAVIGATION_LIMIT),
  };
}

export function normalizeClosedNavigation(value: unknown): ClosedTabNavigation | null {
  if (!isRecord(value) || !Array.isArray(value.entries)) return null;
  const offset = Math.max(0, value.entries.length - CLOSED_NAVIGATION_LIMIT);
  const entries = value.entries
    .slice(offset)
    .map((entry) => (typeof entry === 'string' ? historySafeUrl(entry) : null));
  if (!entries.every((entry) => entry !== null)) return null;
  const index = Number(value.index) - offset;
  const selected = entries[index];
  if (!Number.isInteger(index) || selected === undefined) return null;

  const given: unknown[] | null = Array.isArray(value.scroll) ? value.scroll.slice(offset) : null;
  const scroll = given && entries.map((_, position) => normalizeClosedTabScroll(given[position]));
  const form = normalizeClosedFormState(value.form, selected);
  return { entries, index, ...(scroll?.some(Boolean) && { scroll }), ...(form && { form }) };
}

export function normalizeClosedTabScroll(value: unknown): ClosedTabScroll | null {
  if (!isRecord(value) || !Number.isFinite(value.x) || !Number.isFinite(value.y)) return null;
  const limit = (offset: unknown) => Math.min(CLOSED_SCROLL_MAX, Math.max(0, Math.round(offset as number)));
  return { x: limit(value.x), y: limit(value.y) };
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
