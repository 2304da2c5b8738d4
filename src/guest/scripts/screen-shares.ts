/**
 * Runs in a window's page: captures the screen for the pages in it, and offers them the result over a connection that never leaves the
 * computer.
 */
import type { PageScripts, ScreenShare, ShareOrder } from '../../shared/page-scripts.ts';
import { allCandidates } from '../peers.ts';

type Share = { end(): void; connect(answer: RTCSessionDescriptionInit): Promise<void> };
type Place = { x: number; y: number };
type Start = Extract<ShareOrder, { start: unknown }>['start'];
type Restricted = MediaStreamTrack & { restrictTo(target: unknown): Promise<void> };

declare global {
  var quibShares: Map<number, Share> | undefined;
  var quibLastShare: number | undefined;
  var RestrictionTarget: { fromElement(element: Element): Promise<unknown> };
}

/** The width of the page's own border in a window with the engine's title bar. */
const EDGE = 5;
const REDRAW_MS = 100;

const run: PageScripts['screen-shares'] = async (order) => {
  if ('start' in order) return start(order.start);
  const share = globalThis.quibShares?.get('end' in order ? order.end : order.connect);
  if ('end' in order) share?.end();
  else await share?.connect(order.answer as RTCSessionDescriptionInit);
  return null;
};
export default run;

async function start({ place, surface, audio }: Start): Promise<ScreenShare> {
  const shares = (globalThis.quibShares ??= new Map());
  const stream = await navigator.mediaDevices.getDisplayMedia({
    video: place ? true : { displaySurface: surface },
    audio,
    ...(place && { preferCurrentTab: true, selfBrowserSurface: 'include' }),
  });
  const shown = place && (await restrictTo(stream, place));
  const peer = new RTCPeerConnection();
  for (const track of stream.getTracks()) peer.addTrack(track, stream);
  peer.createDataChannel('end'); // its end tells the page at once that sharing has stopped
  const id = (globalThis.quibLastShare = (globalThis.quibLastShare ?? 0) + 1);
  const end = () => {
    shares.delete(id);
    peer.close();
    for (const track of stream.getTracks()) track.stop();
  };
  shares.set(id, { end, connect: (answer: RTCSessionDescriptionInit) => peer.setRemoteDescription(answer) });
  peer.onconnectionstatechange = () => {
    if (peer.connectionState === 'failed') end();
  };
  if (shown) void drawUntilSent(shown, peer, () => !shares.has(id));
  for (const track of stream.getTracks()) track.onended = end; // stopped from the engine's own sharing bar
  await peer.setLocalDescription();
  await allCandidates(peer);
  return { id, offer: peer.localDescription!.toJSON() };
}

/** Restricts the capture of this window to the page that asked for it, without anything of ours that lies over it, such as suggestions. */
async function restrictTo(stream: MediaStream, { x, y }: Place): Promise<HTMLElement> {
  const shown = document
    .elementsFromPoint(x - screenX + EDGE, y - screenY + EDGE)
    .find((one) => one.localName === 'controlledframe');
  if (!shown) {
    for (const track of stream.getTracks()) track.stop();
    throw new Error('The tab is not visible.');
  }
  (shown as HTMLElement).style.isolation = 'isolate'; // the engine requires it
  await (stream.getVideoTracks()[0] as Restricted).restrictTo(await RestrictionTarget.fromElement(shown));
  return shown as HTMLElement;
}

/**
 * Chromium 156 captures a page only when something on it changes. A static page's single frame is captured before the other side can
 * receive it, which would then wait forever. So we trigger invisible redraws until a frame has been sent.
 */
async function drawUntilSent(shown: HTMLElement, peer: RTCPeerConnection, isOver: () => boolean): Promise<void> {
  const isSent =
    isOver() || [...(await peer.getStats()).values()].some((one) => one.type === 'outbound-rtp' && one.framesSent > 0);
  shown.style.opacity = isSent || shown.style.opacity ? '' : '0.999';
  if (!isSent) setTimeout(drawUntilSent, REDRAW_MS, shown, peer, isOver);
}
