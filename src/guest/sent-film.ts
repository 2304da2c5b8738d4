/**
 * The engine refuses a floating picture to embedded pages. So a page's film is sent to the window's own page, over a connection that
 * never leaves the machine, and floats from there. The sound stays here.
 */
import { allCandidates } from './peers.ts';

export type SentFilm = { offer: unknown; connect(answer: unknown): Promise<void>; end(): void };

/** Rejects for films of other sites that do not share them, and for protected ones. */
export async function sendFilm(video: HTMLVideoElement, ended: () => void = () => {}): Promise<SentFilm> {
  const stream = (video as unknown as { captureStream(): MediaStream }).captureStream();
  const [track] = stream.getVideoTracks();
  if (!track) throw new DOMException('This film has no picture.', 'NotSupportedError');
  const peer = new RTCPeerConnection();
  peer.addTrack(track, stream);
  const buttons = peer.createDataChannel('buttons');
  buttons.onmessage = ({ data }) => (data === 'play' ? void video.play().catch(() => {}) : video.pause());
  const tellState = () => buttons.readyState === 'open' && buttons.send(video.paused ? 'paused' : 'playing');
  buttons.onopen = tellState;
  for (const type of ['play', 'pause']) video.addEventListener(type, tellState);
  buttons.onclose = () => {
    for (const type of ['play', 'pause']) video.removeEventListener(type, tellState);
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
