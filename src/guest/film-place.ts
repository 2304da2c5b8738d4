/**
 * How far a sound or a film was played. A file that is the whole page, such as an audio book, goes on there after its tab was closed. So does
 * the one played last in a page, such as a talk, after its tab slept or the user stepped back to it.
 */

const NOTED_MS = 5000;
/** In seconds. A film that has got further by itself is where its page wants it. */
const BEGINNING = 5;

type Film = [position: number, seconds: number];

declare global {
  /** In any other page: the film played last, by its position among all, and how far. With `wanted`, it goes there. */
  var quibPlayed: ((wanted?: Film) => Film | null) | undefined;
  /** Called when that may have changed. */
  var quibPlayedOn: (() => void) | undefined;
}

export function followFilm(): void {
  if (window.top !== window) return;
  const isFile = /^(audio|video)\//.test(document.contentType);
  const moved = isFile ? followFile() : followFilms();
  let noted = 0;
  const note = ({ type, timeStamp, target }: Event) => {
    if (type === 'timeupdate' && timeStamp < noted + NOTED_MS) return;
    noted = timeStamp;
    moved(target);
  };
  for (const type of ['timeupdate', 'pause', 'seeked', 'ended']) addEventListener(type, note, true);
}

function followFile(): () => void {
  globalThis.quibFilePlace = (wanted) => {
    const film = document.querySelector('video'); // for sounds, too
    if (!film || film.ended || film.duration === Number.POSITIVE_INFINITY) return 0; // radio has no end
    if (wanted) film.currentTime = wanted;
    return Math.floor(film.currentTime);
  };
  return () => dispatchEvent(new Event('scroll')); // as in a page that scrolls itself
}

function followFilms(): (target: EventTarget | null) => void {
  let last: EventTarget | null = null;
  let wanted: Film | null = null;
  const films = () => [...document.querySelectorAll<HTMLMediaElement>('video, audio')];
  const goOn = () => {
    const film = wanted && films()[wanted[0]];
    if (!film || film.readyState === film.HAVE_NOTHING) return; // some pages load a film only once someone wants to see it
    if (hasPlace(film) && film.currentTime < BEGINNING) film.currentTime = wanted![1];
    wanted = null;
    removeEventListener('loadedmetadata', goOn, true);
  };
  globalThis.quibPlayed = (place) => {
    if (place) {
      wanted = place;
      addEventListener('loadedmetadata', goOn, true);
      goOn();
    }
    const position = films().findIndex((film) => film === last);
    const film = films()[position];
    return film && hasPlace(film) && !film.ended ? [position, Math.floor(film.currentTime)] : wanted;
  };
  return (target) => {
    last = target;
    globalThis.quibPlayedOn?.();
  };
}

/** Not streams, whose players load them piece by piece and often know the place themselves, nor moving backgrounds. */
const hasPlace = ({ currentSrc, duration, loop }: HTMLMediaElement): boolean =>
  /^https?:/.test(currentSrc) && Number.isFinite(duration) && !loop;
