/** Screen sharing. The window's own page captures the screen, and this script receives the result. */

import { SHARE_SCREEN, SHARE_STEP, type ShareStep, type ShareWish } from '../../shared/page-questions.ts';
import type { ScreenShare } from '../../shared/page-scripts.ts';
import type { PageHost } from '../../shared/quib-host.ts';
import { allCandidates } from '../peers.ts';
import { standIn } from '../stand-in.ts';

export function offerSharing(host: PageHost): void {
  if (!globalThis.MediaDevices) return;
  const step = (next: ShareStep) => host.invoke(SHARE_STEP, next).catch(() => null);
  standIn(MediaDevices.prototype, 'getDisplayMedia', () => async (options = {}) => {
    if (!navigator.userActivation.isActive)
      throw new DOMException('A share must follow a click or a key press', 'InvalidStateError');
    const wish: ShareWish = { video: options.video !== false, audio: Boolean(options.audio) };
    const share = (await host.invoke(SHARE_SCREEN, wish).catch(() => null)) as ScreenShare | null;
    if (!share) throw new DOMException('Permission denied', 'NotAllowedError');
    const peer = new RTCPeerConnection();
    const arrived = new Promise<MediaStream>((resolve) => {
      peer.ontrack = ({ streams }) => resolve(streams[0]!);
    });
    const { promise: ended, resolve: end } = Promise.withResolvers<unknown>();
    // Through this channel the page learns that sharing has stopped, so without it the share is not ready.
    const ready = new Promise<void>((resolve, reject) => {
      peer.ondatachannel = ({ channel }) => {
        channel.onclose = end;
        resolve();
      };
      peer.onconnectionstatechange = () => {
        if (peer.connectionState === 'failed')
          reject(new DOMException('The share could not be started', 'NotReadableError'));
      };
    });
    await peer.setRemoteDescription(share.offer as RTCSessionDescriptionInit);
    await peer.setLocalDescription();
    await allCandidates(peer);
    await step({ id: share.id, answer: peer.localDescription!.toJSON() });
    const [stream] = await Promise.all([arrived, ready]);
    for (const track of stream.getTracks()) {
      const stop = track.stop.bind(track);
      track.stop = () => {
        stop();
        if (stream.getTracks().some((one) => one.readyState === 'live')) return;
        peer.close();
        void step({ id: share.id, end: true });
      };
    }
    void ended.then(() => {
      for (const track of stream.getTracks()) {
        if (track.readyState === 'ended') continue; // by the page itself, which expects no event then
        track.stop();
        track.dispatchEvent(new Event('ended'));
      }
    });
    return stream;
  });
}
