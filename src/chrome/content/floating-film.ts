/** A tab whose video is in Picture in Picture keeps its page and its sound while the tab is out of sight. */
import type { TabPage } from './tab-page.ts';

export function followFilm(pages: () => TabPage[]): () => void {
  const follow = () => {
    const film = document.pictureInPictureElement as HTMLElement | null;
    for (const page of pages()) page.floats = film !== null && page.view.id === Number(film.dataset.film);
  };
  const events = ['enterpictureinpicture', 'leavepictureinpicture'];
  for (const event of events) document.addEventListener(event, follow);
  return () => {
    for (const event of events) document.removeEventListener(event, follow);
  };
}
