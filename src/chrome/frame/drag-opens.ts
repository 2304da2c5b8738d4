/** Opens the tab or app over which a picture, a text, or a file is held for a moment, so that it can be dropped into that page. */
import { TAB_WINDOW_DRAG_TYPE } from '../../shared/tab-transfer.ts';

const HOLD_MS = 600;

export function openWhileDragging(): () => void {
  let held: Element | null = null;
  let timer: ReturnType<typeof setTimeout> | undefined;
  const hold = (row: Element | null) => {
    if (row === held) return;
    held = row;
    clearTimeout(timer);
    if (row) timer = setTimeout(() => row.querySelector<HTMLElement>('.hit')?.click(), HOLD_MS);
  };
  const follow = ({ target, dataTransfer }: DragEvent) => {
    const isTab = dataTransfer?.types.includes(TAB_WINDOW_DRAG_TYPE); // on its way to another window
    hold(!isTab && target instanceof Element ? target.closest('[data-drag-id]') : null);
  };
  const leave = ({ relatedTarget }: DragEvent) => {
    if (!(relatedTarget instanceof Node && held?.contains(relatedTarget))) hold(null);
  };
  const end = () => hold(null);
  const listening = new AbortController();
  const { signal } = listening;
  addEventListener('dragover', follow, { signal });
  addEventListener('dragleave', leave, { signal });
  for (const type of ['drop', 'dragend'] as const) addEventListener(type, end, { signal });
  return () => {
    listening.abort();
    end();
  };
}
