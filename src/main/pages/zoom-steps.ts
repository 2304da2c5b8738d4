/** The one zoom that all visited pages share, in powers of 1.1. */
import type { ContentsRegistry } from '../../platform/index.ts';

export const MIN_ZOOM_STEP = -6;
export const MAX_ZOOM_STEP = 8;

/** The next whole step in the direction's sign; anything but a number changes nothing. */
export function nextZoomStep(step: number, direction: unknown): number {
  const sign = typeof direction === 'number' ? Math.sign(direction) || 0 : 0;
  return Math.min(MAX_ZOOM_STEP, Math.max(MIN_ZOOM_STEP, step + sign));
}

export const zoomFactor = (step: number): number => 1.1 ** step;
export const zoomPercent = (step: number): number => Math.round(zoomFactor(step) * 100);

export function applyZoomToGuests(contents: ContentsRegistry, step: number): void {
  for (const guest of contents.all()) {
    if ((guest.kind !== 'guest' && guest.kind !== 'popup') || guest.destroyed) continue;
    try {
      guest.setZoom(zoomFactor(step));
    } catch {
      /* the other pages still get the zoom */
    }
  }
}
