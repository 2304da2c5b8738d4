/**
 * Screen sharing. The engine refuses it to embedded pages, so the window's own page captures, after the user has chosen,
 * and hands the pictures over a connection that never leaves the machine.
 */
import { SHARE_SCREEN, SHARE_STEP, type ShareStep, type ShareWish } from '../../shared/page-questions.ts';
import type { Sender } from '../channels.ts';
import type { CaptureSource, DisplayMediaAnswer, DisplayMediaRequest } from '../session.ts';
import type { Point } from '../window.ts';
import type { PageChannels } from './channels.ts';
import type { FrameRecord } from './frames.ts';
import type { Page } from './page.ts';

export type ShareJudge = (request: DisplayMediaRequest) => Promise<DisplayMediaAnswer>;

/**
 * The engine offers screens and windows only in its own picker and lists them to nobody else. The picker would open with the engine's tabs,
 * of which there are none, unless told what is wanted.
 */
export const SHARE_SOURCES: CaptureSource[] = [
  { id: 'screen:choose', name: 'A screen…', kind: 'screen' },
  { id: 'window:choose', name: 'A window…', kind: 'window' },
];

export function serveScreenShares(channels: PageChannels): void {
  /** How to end each share, by number and the frame that started it, so that no other page can take it over. */
  const shares = new Map<string, () => void>();
  const keyOf = (frame: Sender['frame'], id: number) => `${(frame as FrameRecord).id} ${Number(id)}`;
  channels.handle(SHARE_STEP, { pages: 'all' }, ({ contents, frame }, message) => {
    const step = message as ShareStep;
    const end = shares.get(keyOf(frame, step.id));
    if (!end || 'end' in step) return end?.();
    return contents.window?.contents.call('screen-shares', [{ connect: Number(step.id), answer: step.answer }]);
  });
  const wanted = { pages: 'all', pressed: true, feature: 'display-capture' } as const;
  channels.handle(SHARE_SCREEN, wanted, async ({ contents, frame, document: { gone } }, wish) => {
    const page = contents as Page;
    const host = page.window?.contents;
    if (!host) return null;
    const { video, audio } = wish as ShareWish;
    const choice = await page.session.shareJudge?.({
      contents,
      origin: frame.origin,
      video: video === true,
      audio: audio === true,
      gone,
    });
    if (!choice || gone.aborted) return null;
    const place = choice === 'this-tab' ? await page.element?.ask('origin') : null;
    const surface = choice !== 'this-tab' && choice.id === 'window:choose' ? ('window' as const) : ('monitor' as const);
    const order = { start: { place: place as Point | null, surface, audio: audio === true } };
    const share = await host.call('screen-shares', [order], { gesture: true });
    if (!share) return null;
    const end = () => {
      if (!shares.delete(keyOf(frame, share.id))) return;
      gone.removeEventListener('abort', end);
      void host.call('screen-shares', [{ end: share.id }]).catch(() => {});
    };
    shares.set(keyOf(frame, share.id), end);
    gone.addEventListener('abort', end);
    if (gone.aborted) end();
    return share;
  });
}
