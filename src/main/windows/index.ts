/** A window's buttons and keys, the question before it closes, and the windows that were closed lately. */
import type { Capability } from '../shell/index.ts';
import { closedWindowCommands, rememberClosedWindow } from './closed-window-commands.ts';
import { windowCommands } from './commands.ts';
import { fieldCommands } from './fields.ts';
import { offerWayOut } from './hanging.ts';
import { closeWindow } from './leaving.ts';
import { followWindowKeys, isByEngine } from './window-keys.ts';

export { closedWindows } from './closed-window-commands.ts';
export { closeWindow, holdsWork, lastLooks, mayClose, mayQuit, savePages } from './leaving.ts';
export { openNewWindow, openPrivateWindow } from './new-window.ts';

export const windows: Capability = {
  name: 'windows',
  commands: { ...windowCommands, ...closedWindowCommands, ...fieldCommands },
  windowOpened(context) {
    const { shell, win } = context;
    followWindowKeys(context, win.contents);
    offerWayOut(context);
    win.on('close-refused', () => {
      if (!isByEngine(context)) void closeWindow(shell, win);
    });
  },
  guestAttached: followWindowKeys,
  popupOpened: followWindowKeys,
  windowClosing: rememberClosedWindow,
};
