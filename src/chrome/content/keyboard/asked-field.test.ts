// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest';
import { letterKey, type TimedKey } from '../../../shared/page-key.ts';
import { navRef } from '../../state/refs.ts';
import { AskedField } from './asked-field.ts';

test('delayed keys are inserted in the order they were pressed, and those after Escape go to the page', async () => {
  const field = document.body.appendChild(document.createElement('input'));
  const takeBack = vi.fn((_key: TimedKey) => true);
  navRef.current = { takeBack } as unknown as typeof navRef.current;
  const asked = new AskedField(field, { change: (text) => void (field.value = text), leadsOn: true }, () => []);
  // The constructor releases waiting keys in a microtask. Until that has run, Backspace would be
  // held instead of acting.
  await Promise.resolve();
  const press = (key: string, time: number) => {
    const typed = letterKey(key);
    asked.take({ key: key.length === 1 ? typed : { ...typed, text: undefined }, time });
    return field.value;
  };
  expect(press('O', 1)).toBe('O');
  expect(press('l', 4)).toBe('Ol');
  expect(press('s', 2)).toBe('Osl');
  expect(press('x', 3)).toBe('Osxl');
  // The first letter pressed after 3.5 is l at 4, so the one before it, x, is deleted.
  expect(press('Backspace', 3.5)).toBe('Osl');
  press('o', 5);
  press('L', 7);
  // L, pressed at 7, is already in the field. Escape at 6 cuts the text back to Oslo and passes L
  // on.
  expect(press('Escape', 6)).toBe('Oslo');
  // 8 is later than the closing time 6, so this never reaches the field.
  press('i', 8);
  expect(takeBack.mock.calls.map(([{ key }]) => key.key)).toEqual(['L', 'i']);
  asked.end();
});
