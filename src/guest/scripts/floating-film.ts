/** In a window's own page: shows the film of one of its pages in a picture that floats over everything. */
import type { PageScripts } from '../../shared/page-scripts.ts';
import { allCandidates } from '../peers.ts';

const FIRST_PICTURE_MS = 5000;

const run: PageScripts['floating-film'] = async (offer, webContentsId) => {
  if (!offer) {
    const isOpen = document.pictureInPictureElement !== null;
    if (isOpen) await document.exitPictureInPicture();
    return isOpen;
  }
  const peer = new RTCPeerConnection();
  const video = Object.assign(document.createElement('video'), { muted: true, autoplay: true });
  video.dataset.film = String(webContentsId); // whose sound the frame then leaves on
  video.style.cssText = 'position:fixed;width:1px;height:1px;opacity:0;pointer-events:none';
  const end = () => {
    peer.close();
    video.remove();
  };
  try {
    const shown = new Promise((resolve, reject) => {
      video.onloadedmetadata = resolve;
      setTimeout(reject, FIRST_PICTURE_MS, new Error('No picture came.'));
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
    void shown.then(() => video.requestPictureInPicture()).catch(end);
    return peer.localDescription!.toJSON();
  } catch (error) {
    end();
    throw error;
  }
};
export default run;

/** Its buttons are for the page's player, whose state they show. */
function followButtons(video: HTMLVideoElement, channel: RTCDataChannel, end: () => void): void {
  const { mediaSession } = navigator;
  channel.onmessage = ({ data }) => {
    mediaSession.playbackState = data;
  };
  channel.onclose = async () => {
    mediaSession.setActionHandler('play', null);
    mediaSession.setActionHandler('pause', null);
    if (document.pictureInPictureElement === video) await document.exitPictureInPicture().catch(() => {});
    end();
  };
  mediaSession.setActionHandler('play', () => channel.send('play'));
  mediaSession.setActionHandler('pause', () => channel.send('pause'));
}
