/**
 * Screen sharing. The engine refuses it to embedded pages, so the window's own page captures, after the user has chosen,
 * and hands the pictures over a connection that never leaves the machine.
 */
import type { CaptureSource, DisplayMediaAnswer, DisplayMediaRequest } from '../session.ts';
import type { PageChannels } from './channels.ts';
import type { FrameRecord } from './frames.ts';
import type { Page } from './page.ts';
import { type Ask, questionScript, relayScript } from './page-questions.ts';

export type ShareJudge = (request: DisplayMediaRequest) => Promise<DisplayMediaAnswer>;
type Wish = { start: { video: boolean; audio: boolean } } | { id: number; answer: unknown } | { id: number; end: true };

const CHANNEL = 'quib:share-screen';

/** The engine shows screens and windows in a chooser of its own, and lists them to nobody. */
export const SHARE_SOURCES: CaptureSource[] = [{ id: 'screen:choose', name: 'A screen or window…', kind: 'screen' }];

/** For the page's own world, and for the world of our scripts, in every document of a session's pages. */
export const SHARE_PAGE_SCRIPT = `(${offerSharing})(${questionScript(CHANNEL)});`;
export const SHARE_HOST_SCRIPT = relayScript(CHANNEL);

export function serveScreenShares(channels: PageChannels): void {
  /** How to end each share, by the frame that started it and its number: no other page may go on with it. */
  const shares = new Map<string, () => void>();
  channels.handle(CHANNEL, 'guest', async ({ contents, frame }, message) => {
    const page = contents as Page;
    const host = page.window?.contents;
    const wish = message as Wish;
    if (!host) return null;
    const keyOf = (id: number) => `${(frame as FrameRecord).id} ${Number(id)}`;
    if ('end' in wish) return shares.get(keyOf(wish.id))?.();
    if ('answer' in wish)
      return shares.has(keyOf(wish.id))
        ? host.run(`quibShares.get(${Number(wish.id)})?.connect(${JSON.stringify(wish.answer)})`)
        : null;
    const choice = await page.session.shareJudge?.({
      contents,
      origin: frame.origin,
      video: wish.start.video,
      audio: wish.start.audio,
    });
    if (!choice || page.destroyed) return null;
    const place = choice === 'this-tab' ? await page.element?.ask('origin') : null;
    const share = (await host.run(`(${capture})(${JSON.stringify({ place, audio: wish.start.audio })})`, {
      gesture: true,
    })) as { id: number };
    const watched = new DisposableStack();
    const end = () => {
      if (!shares.delete(keyOf(share.id))) return;
      watched.dispose();
      void host.run(`quibShares.get(${share.id})?.end()`).catch(() => {});
    };
    shares.set(keyOf(share.id), end);
    watched.defer(page.once('destroyed', end));
    watched.defer(
      page.on('committed', ({ mainFrame, sameDocument }) => {
        if (mainFrame && !sameDocument) end();
      }),
    );
    return share;
  });
}

// biome-ignore-start lint/suspicious/noExplicitAny: page globals are unknown here
/** In the window's page: captures, and offers the result. */
async function capture({
  place,
  audio,
}: {
  place: { x: number; y: number } | null;
  audio: boolean;
}): Promise<{ id: number; offer: unknown }> {
  const page = globalThis as any;
  const { document, navigator } = page;
  const shares = (page.quibShares ??= new Map());
  const stream = await navigator.mediaDevices.getDisplayMedia({
    video: true,
    audio,
    ...(place && { preferCurrentTab: true, selfBrowserSurface: 'include' }),
  });
  let shown: any = null;
  if (place) {
    // Of this window only the page that asked is shown.
    const at = [place.x - page.screenX + 5, place.y - page.screenY + 5];
    shown = document.elementsFromPoint(...at).find((one: any) => one.localName === 'controlledframe');
    if (!shown) {
      for (const track of stream.getTracks()) track.stop();
      throw new Error('The tab is not in sight.');
    }
    await stream.getVideoTracks()[0].cropTo(await page.CropTarget.fromElement(shown));
  }
  const peer = new page.RTCPeerConnection();
  for (const track of stream.getTracks()) peer.addTrack(track, stream);
  const id = (page.quibLastShare = (page.quibLastShare ?? 0) + 1);
  const end = () => {
    shares.delete(id);
    peer.close();
    for (const track of stream.getTracks()) track.stop();
  };
  shares.set(id, { end, connect: (answer: unknown) => peer.setRemoteDescription(answer).then(() => true) });
  peer.onconnectionstatechange = () => {
    if (peer.connectionState === 'failed') end();
  };
  // Chromium 156 captures a page only when something in it changes. The one picture of a page at rest is taken before the other
  // side can receive it, which then waits for ever; so it is drawn again, unseen, until a picture has been sent.
  const redraw = async () => {
    const isSent =
      !shares.has(id) ||
      [...(await peer.getStats()).values()].some((one: any) => one.type === 'outbound-rtp' && one.framesSent > 0);
    shown.style.opacity = isSent || shown.style.opacity ? '' : '0.999';
    if (!isSent) page.setTimeout(redraw, 100);
  };
  if (shown) void redraw();
  for (const track of stream.getTracks()) track.onended = end; // stopped in the engine's own bar
  await peer.setLocalDescription();
  await new Promise<void>((resolve) => {
    if (peer.iceGatheringState === 'complete') resolve();
    peer.onicegatheringstatechange = () => {
      if (peer.iceGatheringState === 'complete') resolve();
    };
  });
  return { id, offer: peer.localDescription.toJSON() };
}

/** In a visited page: stands in for the engine's own function, which always refuses here. */
function offerSharing(ask: Ask): void {
  const page = globalThis as any;
  const { navigator, DOMException, RTCPeerConnection } = page;
  if (!page.MediaDevices) return;
  page.MediaDevices.prototype.getDisplayMedia = async function getDisplayMedia(options: any = {}) {
    if (!navigator.userActivation.isActive)
      throw new DOMException('A share must follow a click or a key press', 'InvalidStateError');
    const share = await ask({ start: { video: options.video !== false, audio: Boolean(options.audio) } });
    if (!share) throw new DOMException('Permission denied', 'NotAllowedError');
    const peer = new RTCPeerConnection();
    const arrived = new Promise<any>((resolve) => {
      peer.ontrack = ({ streams }: any) => resolve(streams[0]);
    });
    await peer.setRemoteDescription(share.offer);
    await peer.setLocalDescription();
    if (peer.iceGatheringState !== 'complete')
      await new Promise<void>((resolve) => {
        peer.onicegatheringstatechange = () => {
          if (peer.iceGatheringState === 'complete') resolve();
        };
      });
    await ask({ id: share.id, answer: peer.localDescription.toJSON() });
    const stream = await arrived;
    await new Promise<void>((resolve, reject) => {
      const look = () => {
        if (peer.connectionState === 'connected') resolve();
        if (peer.connectionState === 'failed')
          reject(new DOMException('The share could not be started', 'NotReadableError'));
      };
      peer.onconnectionstatechange = look;
      look();
    });
    for (const track of stream.getTracks()) {
      const stop = track.stop.bind(track);
      track.stop = () => {
        stop();
        if (stream.getTracks().some((one: any) => one.readyState === 'live')) return;
        peer.close();
        void ask({ id: share.id, end: true });
      };
    }
    return stream;
  };
}
// biome-ignore-end lint/suspicious/noExplicitAny: see above
