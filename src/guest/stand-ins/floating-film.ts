/** Picture in Picture for videos whose page allows it. Chromium 156 refuses it to embedded pages, so the browser's own shows them. */
import { FLOAT_FILM } from '../../shared/page-questions.ts';
import type { PageHost } from '../../shared/quib-host.ts';
import { seenFrom } from '../seen-from.ts';
import { type SentFilm, sendFilm } from '../sent-film.ts';
import { standIn, standInValue } from '../stand-in.ts';

export function offerFloatingFilm(host: PageHost): void {
  if (!globalThis.PictureInPictureWindow) return;
  let floating: { video: HTMLVideoElement; frame: PictureInPictureWindow; film: SentFilm | null } | null = null;
  const tell = (type: 'enter' | 'leave', { video, frame }: NonNullable<typeof floating>) => {
    const event = new Event(`${type}pictureinpicture`, { bubbles: true });
    video.dispatchEvent(Object.defineProperty(event, 'pictureInPictureWindow', { value: frame }));
  };
  const leave = () => {
    const left = floating;
    floating = null;
    left?.film?.end();
    if (left) tell('leave', left);
  };

  standIn(
    HTMLVideoElement.prototype,
    'requestPictureInPicture',
    () =>
      async function () {
        if (floating?.video === this) return floating.frame;
        if (this.readyState === 0)
          throw new DOMException('Metadata for the video element are not loaded yet.', 'InvalidStateError');
        if (this.disablePictureInPicture || !document.pictureInPictureEnabled)
          throw new DOMException('Picture-in-Picture is not allowed here.', 'InvalidStateError');
        if (!navigator.userActivation.isActive)
          throw new DOMException('Must be handling a user gesture if there is no video there yet.', 'NotAllowedError');
        const next = { video: this, frame: frameOf(this), film: null as SentFilm | null };
        next.film = await sendFilm(this, () => floating === next && leave()).catch((error: Error) => {
          throw new DOMException(error.message, 'NotSupportedError');
        });
        const answer = await host.invoke(FLOAT_FILM, next.film.offer).catch(() => null);
        if (!answer) {
          next.film.end();
          throw new DOMException('The video could not be shown in picture-in-picture.', 'NotAllowedError');
        }
        await next.film.connect(answer);
        leave();
        floating = next;
        tell('enter', next);
        return next.frame;
      },
  );
  standIn(Document.prototype, 'exitPictureInPicture', () => async () => {
    if (!floating)
      throw new DOMException('There is no Picture-in-Picture element in this document.', 'InvalidStateError');
    leave();
  });
  for (const { prototype } of [Document, ShadowRoot])
    standInValue(
      prototype as DocumentOrShadowRoot,
      'pictureInPictureElement',
      () =>
        function () {
          return seenFrom(this as Document | ShadowRoot, floating?.video ?? null);
        },
    );
}

/** An object of the engine's own type. The type's members can only be read on the engine's objects, so ours shadow them. */
function frameOf({ videoWidth, videoHeight }: HTMLVideoElement): PictureInPictureWindow {
  const members = { width: videoWidth, height: videoHeight, onresize: null };
  const frame = Object.setPrototypeOf(new EventTarget(), PictureInPictureWindow.prototype);
  for (const [name, value] of Object.entries(members)) Object.defineProperty(frame, name, { value, writable: true });
  return frame;
}
