/** How far a sound or a film was played whose file is the whole page, such as an audio book. Its tab goes on there after it was closed. */

const NOTED_MS = 5000;

export function followFilm(): void {
  if (window.top !== window || !/^(audio|video)\//.test(document.contentType)) return;
  globalThis.quibFilePlace = (wanted) => {
    const film = document.querySelector('video'); // for sounds, too
    if (!film || film.ended || film.duration === Number.POSITIVE_INFINITY) return 0; // radio has no end
    if (wanted) film.currentTime = wanted;
    return Math.floor(film.currentTime);
  };
  let noted = 0;
  const note = ({ type, timeStamp }: Event) => {
    if (type === 'timeupdate' && timeStamp < noted + NOTED_MS) return;
    noted = timeStamp;
    dispatchEvent(new Event('scroll')); // as in a page that scrolls itself
  };
  for (const type of ['timeupdate', 'pause', 'seeked', 'ended']) addEventListener(type, note, true);
}
