/** Asks the user whether a web app may use this machine, in a window that no page can draw, script or cover. */
import { type OpenOwnWindow, unlessAborted, type Window } from '../../platform/index.ts';
import { grantsFromDelta } from '../../shared/grants.ts';
import { DANGER_CONFIRM_WORD } from '../../shared/permission-manifest.ts';
import type { PermissionPrompt } from '../../windows/permission-prompt/contract.ts';
import type { PromptRequest } from './browser-daemon.ts';

const WIDTH = 460;
const LOWEST = 240;
const HIGHEST = 820;
/** The height of everything around the rows, and of the word that the user has to type. */
const AROUND = 200;
const TO_TYPE = 110;
const ROW = 52;

export async function askForGrant(
  openWindow: OpenOwnWindow,
  { origin, decision: { delta, requiresElevatedConfirm }, gone }: PromptRequest,
  parent: Window | null, // without one, a click in the app's window would hide the question
): Promise<boolean> {
  const grants = grantsFromDelta(delta);
  const guess = AROUND + grants.length * ROW + (requiresElevatedConfirm ? TO_TYPE : 0);
  const opening = openWindow<PermissionPrompt>('permission-prompt', {
    title: 'Permission request',
    parent,
    manner: 'beside',
    width: WIDTH,
    height: Math.min(HIGHEST, guess),
    signal: gone,
    given: {
      host: URL.parse(origin)?.host || origin,
      grants,
      word: requiresElevatedConfirm ? DANGER_CONFIRM_WORD : '',
    },
  });
  const window = await unlessAborted(opening, gone);
  if (!window) return false;
  window.on('height', (pixels) => window.fit(pixels, { least: LOWEST, most: HIGHEST }));
  return (await window.answer) === true;
}
