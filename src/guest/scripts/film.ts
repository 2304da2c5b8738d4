/** Sends the page's video to the floating picture, when the user has asked for that in the frame. */
import type { PageScripts } from '../../shared/page-scripts.ts';
import { sendFilm, type SentFilm } from '../sent-film.ts';

declare global {
  var quibFilm: SentFilm | undefined;
}

const run: PageScripts['film'] = async (answer) => {
  if (answer) {
    await globalThis.quibFilm?.connect(answer);
    return { ok: true };
  }
  const video = bestVideo();
  if (!video) return { ok: false, reason: 'no-video' };
  try {
    globalThis.quibFilm?.end();
    globalThis.quibFilm = await sendFilm(video);
    return { ok: true, offer: globalThis.quibFilm.offer };
  } catch (error) {
    const isRefused = ['SecurityError', 'NotSupportedError'].includes((error as Error).name);
    return { ok: false, reason: isRefused ? 'unsupported' : 'failed' };
  }
};
export default run;

/** Prefers playing videos, then larger ones. */
const bestVideo = (): HTMLVideoElement | undefined =>
  [...document.querySelectorAll('video')]
    .filter(
      (video) =>
        !video.disablePictureInPicture &&
        !video.ended &&
        video.readyState > 0 &&
        video.videoWidth > 0 &&
        video.videoHeight > 0,
    )
    .sort(
      (a, b) => Number(a.paused) - Number(b.paused) || b.videoWidth * b.videoHeight - a.videoWidth * a.videoHeight,
    )[0];
