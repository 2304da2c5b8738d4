/** Runs in a window's own page: shows the video of one of its pages in a floating picture. */
import { FILM_BACK } from '../../shared/guest-wire.ts';
import type { PageScripts } from '../../shared/page-scripts.ts';
import { allCandidates } from '../peers.ts';
import type { FilmState } from '../sent-film.ts';

const FIRST_PICTURE_MS = 5000;
const WIND_SECONDS = 10;
const CLOSE_MS = 300;

const run: PageScripts['floating-film'] = async (offer, webContentsId) => {
  if (!offer) {
    const isOpen = document.pictureInPictureElement !== null;
    navigator.mediaSession.playbackState = 'none';
    if (isOpen) await document.exitPictureInPicture();
    return isOpen;
  }
  const peer = new RTCPeerConnection();
  const video = Object.assign(document.createElement('video'), { muted: true, autoplay: true });
  video.dataset.film = String(webContentsId); // the frame keeps this page's sound on
  video.style.cssText = 'position:fixed;width:1px;height:1px;opacity:0;pointer-events:none';
  const end = () => {
    peer.close();
    video.remove();
  };
  try {
    const shown = new Promise((resolve, reject) => {
      video.onloadedmetadata = resolve;
      setTimeout(reject, FIRST_PICTURE_MS, new Error('No video arrived.'));
    });
    peer.ontrack = ({ streams, track }) => {
      video.srcObject = streams[0] ?? new MediaStream([track]);
    };
    peer.ondatachannel = ({ channel }) => followButtons(video, channel, end);
    document.body.append(video);
    await peer.setRemoteDescription(offer as RTCSessionDescriptionInit);
    await peer.setLocalDescription();
    await allCandidates(peer);
    video.onleavepictureinpicture = end;
    void shown
      .then(() => {
        delete (document.pictureInPictureElement as HTMLElement | null)?.dataset.film; // replaced, so nobody returns to its page
        return video.requestPictureInPicture();
      })
      .catch(end);
    return peer.localDescription!.toJSON();
  } catch (error) {
    end();
    throw error;
  }
};
export default run;

/** Connects the floating picture's buttons to the page's player, and shows its state. */
function followButtons(video: HTMLVideoElement, channel: RTCDataChannel, end: () => void): void {
  const { mediaSession } = navigator;
  const actions: MediaSessionAction[] = ['play', 'pause', 'seekto', 'seekbackward', 'seekforward'];
  let place: FilmState['place'] = null;
  let toldAt = 0;
  let isHeld = false;
  const now = () => {
    const passed = mediaSession.playbackState === 'playing' ? (performance.now() - toldAt) / 1000 : 0;
    return place ? place.position + passed * place.playbackRate : 0;
  };
  const wind = (by: number) => channel.send(String(Math.max(0, now() + by)));
  channel.onmessage = ({ data }) => {
    const state = JSON.parse(data) as FilmState;
    place = state.place;
    toldAt = performance.now();
    mediaSession.playbackState = state.plays ? 'playing' : 'paused';
    // The engine's button reflects this video's state, so it pauses and plays along with the page's player.
    if (state.plays) video.play().catch(() => {});
    else video.pause();
    mediaSession.setPositionState(place ?? undefined);
    const canWind = place !== null;
    mediaSession.setActionHandler('seekto', canWind ? ({ seekTime = 0 }) => channel.send(String(seekTime)) : null);
    mediaSession.setActionHandler('seekbackward', canWind ? () => wind(-WIND_SECONDS) : null);
    mediaSession.setActionHandler('seekforward', canWind ? () => wind(WIND_SECONDS) : null);
  };
  video.onleavepictureinpicture = async () => {
    // Without its picture, a call must not stay silent: pages have no button to go on.
    if (isHeld && !place) channel.send('play');
    if (mediaSession.playbackState === 'playing' && !document.pictureInPictureElement) {
      // The user has pressed one of the picture's own buttons: "Close", which pauses this video a moment later, or "Back to tab".
      await new Promise((resolve) => {
        video.onpause = resolve;
        setTimeout(resolve, CLOSE_MS);
      });
      if (video.paused) place && channel.send('pause');
      else video.dispatchEvent(new Event(FILM_BACK, { bubbles: true }));
    }
    channel.close(); // after it has sent that
  };
  channel.onclose = async () => {
    mediaSession.playbackState = 'none';
    for (const action of actions) mediaSession.setActionHandler(action, null);
    mediaSession.setPositionState();
    if (document.pictureInPictureElement === video) await document.exitPictureInPicture().catch(() => {});
    end();
  };
  for (const action of ['play', 'pause'] as const)
    mediaSession.setActionHandler(action, () => {
      isHeld = action === 'pause';
      channel.send(action);
    });
}
