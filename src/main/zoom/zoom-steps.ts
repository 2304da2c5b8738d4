/** Two zooms: the window's own page in fixed percentages, and all visited pages together in powers of 1.1. */
import type { ContentsRegistry } from '../../platform/index.ts';

export const ZOOM_PERCENT_STEPS: readonly number[] = Array.from({ length: 25 }, (_, index) => 60 + index * 10);
export const ZOOM_MIN_PERCENT = 60;
export const ZOOM_MAX_PERCENT = 300;
export const MIN_ZOOM_STEP = -6;
export const MAX_ZOOM_STEP = 8;

export const percentToLevel = (percent: number): number => Math.log(percent / 100) / Math.log(1.2);
export const levelToPercent = (level: number): number => 1.2 ** level * 100;

/** A level within half a point of a step counts as that step. */
export function stepLevelUp(level: number): number {
  const current = levelToPercent(level);
  return percentToLevel(ZOOM_PERCENT_STEPS.find((step) => step > current + 0.5) ?? ZOOM_MAX_PERCENT);
}

export function stepLevelDown(level: number): number {
  const current = levelToPercent(level);
  return percentToLevel(ZOOM_PERCENT_STEPS.findLast((step) => step < current - 0.5) ?? ZOOM_MIN_PERCENT);
}

/** The next whole step in the direction's sign; anything but a number changes nothing. */
export function nextZoomStep(step: number, direction: unknown): number {
  const sign = typeof direction === 'number' ? Math.sign(direction) || 0 : 0;
  return Math.min(MAX_ZOOM_STEP, Math.max(MIN_ZOOM_STEP, step + sign));
}

export const zoomFactor = (step: number): number => 1.1 ** step;
export const zoomPercent = (step: number): number => Math.round(zoomFactor(step) * 100);

export function applyZoomToGuests(contents: ContentsRegistry, step: number): void {
  for (const guest of contents.all()) {
    if (guest.kind !== 'guest' || guest.destroyed) continue;
    try {
      guest.setZoom(zoomFactor(step));
    } catch {
      /* the others still get it */
    }
  }
}
