/** The windows in which a PIN is entered, set and changed. No page can draw, script or cover them. */
import { type OpenOwnWindow, unlessAborted, type Window } from '../../platform/index.ts';
import type { PasskeyPin, PinMode } from '../../windows/passkey-pin/contract.ts';
import { LEAST_PIN, savePin, verifyPin } from './pin.ts';

const TITLES: Record<PinMode, string> = {
  create: 'Set a passkey PIN',
  enter: 'Enter your passkey PIN',
  change: 'Change your passkey PIN',
};
const HEIGHTS: Record<PinMode, number> = { create: 310, enter: 250, change: 376 };
const CREATE = `Create a PIN (${LEAST_PIN}+ characters) to protect your passkeys on this device.`;

type Parent = { openWindow: OpenOwnWindow; parent: Window | null; signal?: AbortSignal };

/** Null if the user closes the window or `signal` aborts. */
export async function promptPin(mode: 'create' | 'enter', line: string, place: Parent): Promise<string | null> {
  const window = await unlessAborted(open(mode, mode === 'create' ? CREATE : line, place), place.signal);
  return window && (await window.answer);
}

/** False if the user leaves the PIN unchanged. */
export async function changePin(pinFile: string, place: Parent): Promise<boolean> {
  const window = await open('change', 'It unlocks this account’s passkeys on this device.', place);
  window.on('change', async (current, next) => {
    if (!(await verifyPin(current, pinFile))) return window.say('problem', 'That is not your current PIN.');
    await savePin(next, pinFile);
    window.close(next);
  });
  return (await window.answer) !== null;
}

const open = (mode: PinMode, line: string, { openWindow, parent, signal }: Parent) =>
  openWindow<PasskeyPin>('passkey-pin', {
    title: TITLES[mode],
    width: 380,
    height: HEIGHTS[mode],
    parent,
    signal,
    given: { mode, line, least: LEAST_PIN },
  });
