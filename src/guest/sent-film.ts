/**
 * The engine refuses Picture in Picture to embedded pages. So a page's video is sent to the window's own page, over a connection that
 * never leaves the computer, and floats from there. The sound stays here.
 */
import { allCandidates } from './peers.ts';

export type SentFilm = { offer: unknown; connect(answer: unknown): Promise<void>; end(): void };

/** State of the player as shown in the floating picture. `place` is null for endless media such as broadcasts. */
export type FilmState = { plays: boolean; place: Required<MediaPositionState> | null };

const CHANGES = ['play', 'pause', 'seeked', 'durationchange', 'ratechange'];

/** Rejects for protected videos, and for cross-origin ones that are not shared. */
export async function sendFilm(video: HTMLVideoElement, ended: () => void = () => {}): Promise<SentFilm> {
  const stream = (video as unknown as { captureStream(): MediaStream }).captureStream();
  const [track] = stream.getVideoTracks();
  if (!track) throw new DOMException('This video has no picture.', 'NotSupportedError');
  const peer = new RTCPeerConnection();
  peer.addTrack(track, stream);
  const buttons = peer.createDataChannel('buttons');
  buttons.onmessage = ({ data }) => {
    if (data === 'play') video.play().catch(() => {});
    else if (data === 'pause') video.pause();
    else video.currentTime = Number(data);
  };
  const tellState = () => {
    const { duration, playbackRate, currentTime: position, paused } = video;
    const place = Number.isFinite(duration) && duration > 0 ? { duration, playbackRate, position } : null;
    const state: FilmState = { plays: !paused, place };
    if (buttons.readyState === 'open') buttons.send(JSON.stringify(state));
  };
  buttons.onopen = tellState;
  for (const type of CHANGES) video.addEventListener(type, tellState);
  buttons.onclose = () => {
    for (const type of CHANGES) video.removeEventListener(type, tellState);
    peer.close();
    ended();
  };
  await peer.setLocalDescription();
  await allCandidates(peer);
  return {
    offer: peer.localDescription!.toJSON(),
    connect: (answer) => peer.setRemoteDescription(answer as RTCSessionDescriptionInit),
    end: () => buttons.close(),
  };
}
