/** Hears what the user does in a player's built-in controls, whose events never leave them. */
import { FLOAT_PRESSED } from '../../shared/page-questions.ts';
import type { PageScripts } from '../../shared/page-scripts.ts';
import { sendFilm } from '../sent-film.ts';

declare global {
  /** Players that the user approached, by the number reported to the main process, until their controls are known. */
  var quibApproached: Map<number, HTMLMediaElement> | undefined;
  /** The controls just found. */
  var quibControls: ShadowRoot | undefined;
}

const FLOAT = '[pseudo="-internal-media-controls-picture-in-picture-button"]';

const run: PageScripts['player-controls'] = (number) => {
  const player = globalThis.quibApproached!.get(number)!;
  const controls = globalThis.quibControls!;
  globalThis.quibApproached!.delete(number);
  for (const control of controls.querySelectorAll<HTMLElement>('*')) {
    control.addEventListener('keydown', (event) => {
      if (event.target === control) globalThis.quibHearKey?.(event);
    });
    control.addEventListener('mousedown', (event) => {
      if (event.target === control) globalThis.quibHearPress?.(event);
    });
  }
  controls.querySelector(FLOAT)?.addEventListener('click', async () => {
    const sent = await sendFilm(player as HTMLVideoElement).catch(() => null); // the main process explains why picture-in-picture failed
    const answer = await quibHost.invoke(FLOAT_PRESSED, sent?.offer ?? null);
    if (answer) await sent?.connect(answer);
    else sent?.end();
  });
};
export default run;
