/**
 * The engine refuses a floating picture to embedded pages. So a page's film is sent to the window's own page, over a connection
 * that never leaves the machine, and floats from there. The sound stays here.
 */
import type { PageScripts } from '../../shared/page-scripts.ts';
import { allCandidates } from '../peers.ts';

declare global {
  var quibFilm: RTCPeerConnection | undefined;
}

const run: PageScripts['film'] = async (answer) => {
  if (answer) {
    await globalThis.quibFilm?.setRemoteDescription(answer as RTCSessionDescriptionInit);
    return { ok: true };
  }
  const video = bestVideo();
  if (!video) return { ok: false, reason: 'no-video' };
  try {
    const stream = (video as unknown as { captureStream(): MediaStream }).captureStream();
    const [track] = stream.getVideoTracks();
    if (!track) return { ok: false, reason: 'unsupported' };
    globalThis.quibFilm?.close();
    const peer = (globalThis.quibFilm = new RTCPeerConnection());
    peer.addTrack(track, stream);
    const buttons = peer.createDataChannel('buttons');
    buttons.onmessage = ({ data }) => (data === 'play' ? void video.play().catch(() => {}) : video.pause());
    const tellState = () => buttons.readyState === 'open' && buttons.send(video.paused ? 'paused' : 'playing');
    buttons.onopen = tellState;
    for (const type of ['play', 'pause']) video.addEventListener(type, tellState);
    buttons.onclose = () => {
      for (const type of ['play', 'pause']) video.removeEventListener(type, tellState);
      peer.close();
    };
    await peer.setLocalDescription();
    await allCandidates(peer);
    return { ok: true, offer: peer.localDescription!.toJSON(), width: video.videoWidth, height: video.videoHeight };
  } catch (error) {
    // Films of other sites that do not share them, and protected ones.
    return { ok: false, reason: (error as Error).name === 'SecurityError' ? 'unsupported' : 'failed' };
  }
};
export default run;

/** A playing one before others, a large one before small ones. */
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
