/**
 * Menus open at once and fill in what they learn later. If that moves another row under a resting pointer, a click that follows right away
 * is still for the row that was there before.
 */
import { pointerMoved, watchPointerMoves } from '../pointer-moves.ts';

/** Longer than anyone takes to notice the change and hold back the click. */
const NOTICED_MS = 500;

let pointedAt: HTMLElement | null = null;
let meant: HTMLElement | null = null;
let movedAt = 0;

function hearPointer({ target, timeStamp }: PointerEvent): void {
  const row = target instanceof Element ? target.closest<HTMLElement>('.menu-row') : null;
  if (pointerMoved()) meant = null;
  else if (pointedAt && pointedAt !== row) {
    if (!meant || timeStamp - movedAt > NOTICED_MS) meant = pointedAt;
    movedAt = timeStamp;
  }
  pointedAt = row;
}

function hearClick(event: MouseEvent): void {
  const row = meant;
  meant = null;
  if (!row?.checkVisibility() || event.detail === 0 || event.timeStamp - movedAt > NOTICED_MS) return;
  event.preventDefault();
  event.stopImmediatePropagation();
  row.click();
}

/** Who scrolls sees the rows move. */
function hearWheel(): void {
  pointedAt = meant = null;
}

export function keepAim(): void {
  watchPointerMoves();
  addEventListener('pointerover', hearPointer, true);
  addEventListener('click', hearClick, true);
  addEventListener('wheel', hearWheel, { capture: true, passive: true });
}
