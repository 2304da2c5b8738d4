/** Starts Picture in Picture when that is chosen in a video's own menu. */
import { FLOAT_PRESSED } from '../../shared/page-questions.ts';
import type { PageScripts } from '../../shared/page-scripts.ts';
import { sendFilm } from '../sent-film.ts';

declare global {
  /** Videos that the pointer approached, by the number reported to the main process, until their menus are known. */
  var quibFilms: Map<number, HTMLVideoElement> | undefined;
  /** The button just found in the video's menu. */
  var quibFilmButton: HTMLElement | undefined;
}

const run: PageScripts['film-menu'] = (number) => {
  const film = globalThis.quibFilms!.get(number)!;
  globalThis.quibFilms!.delete(number);
  globalThis.quibFilmButton!.addEventListener('click', async () => {
    const sent = await sendFilm(film).catch(() => null); // the main process explains why picture-in-picture failed
    const answer = await quibHost.invoke(FLOAT_PRESSED, sent?.offer ?? null);
    if (answer) await sent?.connect(answer);
    else sent?.end();
  });
};
export default run;
