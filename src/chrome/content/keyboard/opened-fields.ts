/** The fields of the frame that commands open, each known by its command, and what is typed for a field that is not drawn yet. */
import { passedOn, type TimedKey } from '../../../shared/page-key.ts';
import { sharedTime } from '../../../shared/press-time.ts';
import { navRef } from '../../state/refs.ts';
import type { Dispatch } from '../../state/types.ts';
import { AskedField, type FieldOptions } from './asked-field.ts';
import { pressedSince } from './focus.ts';

/** The address field, which many commands open. It covers all others. */
export const ADDRESS = 'focus-omni';

/** Opens the address field after a click. Until the field has the keyboard, the page may still get what is typed, and sends it here. */
export function openAddress(dispatch: Dispatch): void {
  navRef.current?.sendKeys(pressedSince());
  dispatch({ ui: { cmdk: true } });
}

const fields = new Map<string, AskedField>();

/** A field that was requested but isn't drawn yet, and what was typed for it. */
let coming: { command: string; until: number; typed: TimedKey[] } | null = null;
/** Longer than it takes to draw a field. */
const DRAWN_MS = 3000;

/** Notes that the command is about to draw its field. */
export function awaitField(command: string): void {
  coming = fields.has(command) ? null : { command, until: performance.now() + DRAWN_MS, typed: [] };
}

/** Passes a key to the field that the command opened or is opening. False if there is none. */
export function takeForField(command: string, key: TimedKey): boolean {
  const field = fields.get(command);
  field?.take(key);
  return field !== undefined || keepForComing(command, key);
}

/** Keeps a key that the frame itself received outside of fields, before this one was drawn. */
export function keepForField(command: string, event: KeyboardEvent): boolean {
  const key = passedOn(event);
  return key !== null && keepForComing(command, { key, time: sharedTime(event.timeStamp) });
}

function keepForComing(command: string, key: TimedKey): boolean {
  if (coming?.command !== command || performance.now() > coming.until) return false;
  coming.typed.push(key);
  return true;
}

/** Whether the field is about to open what was typed there. It must not be closed before that. */
export const isEntered = (command: string): boolean => fields.get(command)?.isEntered === true;

/** Gives a field what is typed after its command. Call `end` when the field goes away. */
export function openField(
  command: string,
  field: HTMLInputElement,
  options: FieldOptions,
  early = takeComing(command),
): { again(): void; end(): void } {
  const asked = new AskedField(field, options, early);
  fields.set(command, asked);
  return {
    again: () => asked.again(),
    end() {
      if (fields.get(command) === asked) fields.delete(command);
      asked.end();
    },
  };
}

function takeComing(command: string): () => TimedKey[] {
  const typed = coming?.command === command ? coming.typed : [];
  coming = null;
  return () => typed;
}
