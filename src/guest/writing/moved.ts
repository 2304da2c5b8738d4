/**
 * Text that a page has moved from where the user typed it: a letter into a popup, or from a rich editor into a plain one. Its new place knows
 * of no typing.
 */
import { writtenIn } from './ears.ts';
import { FORM_TEXT } from './stored.ts';
import { type Place, textOf, written } from './written.ts';

const EDITORS = 'textarea:enabled:read-write, [contenteditable]:read-write';

export function hasMovedText(): boolean {
  return [window, window.opener].some((view: typeof globalThis | null) => {
    try {
      return view !== null && hasTextFrom(view);
    } catch {
      return false; // another site has opened this page
    }
  });
}

function hasTextFrom({ quibHeardLast = '', quibSavedWriting, quibWritten }: typeof globalThis): boolean {
  const lines = quibHeardLast.split('\n').filter((line) => line.trim().length >= FORM_TEXT);
  if (lines.length === 0 || quibSavedWriting?.() === true) return false;
  const has = (place: Place) => {
    const text = plain(writtenIn(place));
    return place.checkVisibility() && lines.some((line) => text.includes(plain(line)));
  };
  if ([...(quibWritten?.keys() ?? [])].some(has)) return false; // it is still there, and others ask about it
  return [...document.querySelectorAll<Place>(EDITORS)].some(
    (place) => !written().has(place) && textOf(place) && has(place),
  );
}

const plain = (text: string): string => text.replaceAll('\u00a0', ' ').trim();
