/** The user's reading preferences. They are stored for the identity, and each change is saved at once. */
import { useState } from 'react';
import { pageStorage } from '../state/storage.ts';

export const FONT_STEPS = [15, 16, 17, 18, 20, 22, 25];
export const USUAL_FONT = 2;
export const WIDTHS = { narrow: '60ch', wide: '78ch' };

const CHOICES = {
  'reader.font': { usual: USUAL_FONT, allowed: FONT_STEPS.map((_, index) => index) },
  'reader.width': { usual: 'narrow', allowed: ['narrow', 'wide'] },
  'reader.face': { usual: 'serif', allowed: ['serif', 'mono'] },
  'reader.theme': { usual: 'app', allowed: ['app', 'light', 'dark'] },
} as const;
type Key = keyof typeof CHOICES;
type Value<Of extends Key> = Of extends 'reader.font' ? number : (typeof CHOICES)[Of]['allowed'][number] & string;

export function loadPref<Of extends Key>(key: Of): Value<Of> {
  const { usual, allowed } = CHOICES[key];
  try {
    const stored = JSON.parse(pageStorage().getItem(key) ?? 'null');
    return ((allowed as readonly unknown[]).includes(stored) ? stored : usual) as Value<Of>;
  } catch {
    return usual as Value<Of>;
  }
}

export function savePref<Of extends Key>(key: Of, value: Value<Of>): void {
  try {
    pageStorage().setItem(key, JSON.stringify(value));
  } catch {} // if storage is full, the choice lasts as long as the window
}

export function usePref<Of extends Key>(key: Of): [Value<Of>, (value: Value<Of>) => void] {
  const [value, setValue] = useState(() => loadPref(key));
  return [
    value,
    (next) => {
      setValue(next);
      savePref(key, next);
    },
  ];
}
