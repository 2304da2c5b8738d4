/** Dragging tiles and rows into a new order, and rows onto a tile. The dragged item keeps a free slot. */
import { applyPreview, heedFingers, isBeforeCell, liftCopy, trackPress } from '../ui/drag.ts';
import { tell } from './bridge.ts';
import { selectedApp, state, tabsOf, update } from './state.ts';

const FLASH_MS = 480;

type Drag = {
  moves(item: HTMLElement, x: number, y: number): void;
  drops(item: HTMLElement): void;
};

export function moveApps(grid: HTMLElement): void {
  track(grid, '.dock-tile:not(.add)', {
    moves(tile, x, y) {
      const others = itemsOf(grid, '.dock-tile:not(.add)').filter((other) => other !== tile);
      place(tile, others.find((other) => isBeforeCell(boxOf(other), x, y)) ?? grid.querySelector('.add'));
    },
    drops() {
      const order = itemsOf(grid, '.dock-tile:not(.add)').map((tile) => tile.dataset.dragId!);
      const apps = applyPreview(state.apps, ({ appId }) => appId, order);
      update({ apps });
      tell(
        'reorderDock',
        apps.map(({ appId }) => appId),
      );
    },
  });
}

export function moveTabs(list: HTMLElement, grid: HTMLElement): void {
  let over: HTMLElement | undefined;
  const aim = (tile: HTMLElement | undefined) => {
    over?.classList.remove('drop-over');
    over = tile;
    over?.classList.add('drop-over');
  };
  track(list, '.tab:not(.leaving)', {
    moves(row, x, y) {
      if (contains(grid.getBoundingClientRect(), x, y)) {
        const tiles = itemsOf(grid, '.dock-tile:not(.add)');
        return aim(tiles.find((tile) => contains(tile.getBoundingClientRect(), x, y)));
      }
      aim(undefined);
      const others = itemsOf(list, '.tab:not(.leaving)').filter((other) => other !== row);
      place(row, others.find((other) => y < middleOf(boxOf(other))) ?? null);
    },
    drops(row) {
      const id = Number(row.dataset.dragId);
      const tile = over;
      aim(undefined);
      const target = tile?.dataset.dragId;
      const tab = state.tabs.find((other) => other.id === id);
      if (!tab) return update({}); // the tab was closed during the drag
      if (tile && target && target !== tab.app) {
        row.remove();
        update({ tabs: state.tabs.map((other) => (other === tab ? { ...tab, app: target, active: false } : other)) });
        tile.classList.add('flash');
        setTimeout(() => tile.classList.remove('flash'), FLASH_MS);
        return tell('moveTabToApp', id, target);
      }
      const own = tabsOf(selectedApp());
      const order = itemsOf(list, '.tab:not(.leaving)').map(({ dataset }) => dataset.dragId!);
      const moved = applyPreview(own, (other) => String(other.id), order);
      // The tabs of other apps keep their places.
      const rest = moved.values();
      update({ tabs: state.tabs.map((other) => (own.includes(other) ? rest.next().value! : other)) });
      tell(
        'reorderTabs',
        moved.map((other) => other.id),
      );
    },
  });
}

function track(list: HTMLElement, selector: string, { moves, drops }: Drag): void {
  heedFingers(list);
  list.addEventListener('pointerdown', (down) => {
    const target = down.target as Element;
    const item = target.closest<HTMLElement>(selector);
    if (!item || down.button !== 0 || target.closest('.tab-acts')) return;
    let copy: ReturnType<typeof liftCopy> | undefined;
    trackPress(down, {
      onStart() {
        copy = liftCopy(item, down.clientX, down.clientY);
        item.classList.add('dragging');
        state.isDragging = true;
      },
      onMove({ clientX, clientY }) {
        copy?.move(clientX, clientY);
        moves(item, clientX, clientY);
      },
      onEnd(cancelled) {
        copy?.drop();
        item.classList.remove('dragging');
        state.isDragging = false;
        dropClick();
        if (cancelled) update({});
        else drops(item);
      },
    });
  });
}

/** Drops the click that the browser sends at the end of a drag. */
function dropClick(): void {
  const drop = (event: Event) => event.stopImmediatePropagation();
  addEventListener('click', drop, true);
  setTimeout(() => removeEventListener('click', drop, true));
}

const itemsOf = (list: HTMLElement, selector: string) => [...list.querySelectorAll<HTMLElement>(selector)];

const contains = ({ left, right, top, bottom }: DOMRect, x: number, y: number) =>
  x >= left && x < right && y >= top && y < bottom;

const middleOf = ({ top, bottom }: { top: number; bottom: number }) => (top + bottom) / 2;

/** Where an item belongs, even while it is still sliding there. */
function boxOf(item: HTMLElement) {
  const list = item.parentElement!.getBoundingClientRect();
  const [left, top] = [list.left + item.offsetLeft, list.top + item.offsetTop];
  return { left, top, right: left + item.offsetWidth, bottom: top + item.offsetHeight };
}

/** Moves the dragged item to its new place. The other items slide to theirs. */
function place(item: HTMLElement, before: Element | null): void {
  if (item === before || item.nextElementSibling === before) return;
  const list = item.parentElement!;
  const others = [...list.children].filter(
    (other): other is HTMLElement => other !== item && other instanceof HTMLElement,
  );
  const from = others.map((other) => other.getBoundingClientRect());
  list.insertBefore(item, before);
  others.forEach((other, index) => {
    const { left, top } = boxOf(other);
    other.style.transition = 'none';
    other.style.translate = `${from[index]!.left - left}px ${from[index]!.top - top}px`;
  });
  void list.offsetWidth; // the slide starts from the old place
  for (const { style } of others) style.transition = style.translate = '';
}
