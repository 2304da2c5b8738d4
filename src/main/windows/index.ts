/** A window's buttons and keys, the question before it closes, and the windows that were closed lately. */
import type { Capability } from '../shell/index.ts';
import { closedWindowCommands, rememberClosedWindow } from './closed-window-commands.ts';
import { windowCommands } from './commands.ts';
import { fieldCommands } from './fields.ts';
import { offerWayOut } from './hanging.ts';
import { followRefusals } from './refused.ts';
import { forgetAgreement, noteLast } from './unseen-work.ts';
import { followWindowKeys } from './window-keys.ts';

export { closedWindows } from './closed-window-commands.ts';
export { closeWindow, holdsWork, lastLooks, mayClose, mayQuit, savePages } from './leaving.ts';
export { openNewWindow, openPrivateWindow } from './new-window.ts';
export { mayEndUnseen } from './unseen-work.ts';

/**
 * `guestAttached` and `popupOpened` pass their page straight to `followWindowKeys`, so the keys
 * also work while such a page has the keyboard. `windowClosed` notes the identity whose background
 * work `mayEndUnseen` looks up later.
 */
export const windows: Capability = {
  name: 'windows',
  commands: { ...windowCommands, ...closedWindowCommands, ...fieldCommands },
  windowOpened(context) {
    followWindowKeys(context, context.win.contents);
    offerWayOut(context);
    followRefusals(context);
    // Consent to end background work covers only the windows closing at that time. If it outlived
    // a new window, `mayEndUnseen` would end later work without asking.
    forgetAgreement(context);
  },
  guestAttached: followWindowKeys,
  popupOpened: followWindowKeys,
  windowClosing: rememberClosedWindow,
  windowClosed: noteLast,
};
