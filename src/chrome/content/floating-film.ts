import { FILM_BACK } from '../../shared/guest-wire.ts';
import type { TabPage } from './tab-page.ts';

/**
 * A tab whose video is in Picture in Picture keeps its page and its sound while the tab is out of sight. `show` is called with the page to
 * which the user returns from there.
 */
export function followFilm(pages: () => TabPage[], show: (page: TabPage) => void): () => void {
  const isFrom = (film: HTMLElement | null) => (page: TabPage) => page.isAmong([Number(film?.dataset.film)]);
  const follow = () => {
    const film = document.pictureInPictureElement as HTMLElement | null;
    for (const page of pages()) page.floats = film !== null && isFrom(film)(page);
  };
  const goBack = ({ target }: Event) => {
    const page = pages().find(isFrom(target as HTMLElement));
    if (page) show(page);
  };
  const ends = new AbortController();
  for (const event of ['enterpictureinpicture', 'leavepictureinpicture'])
    document.addEventListener(event, follow, { signal: ends.signal });
  document.addEventListener(FILM_BACK, goBack, { signal: ends.signal });
  return () => ends.abort();
}
