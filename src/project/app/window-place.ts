/** Where a project window was the last time. One record for all of them: the last one that was moved or closed counts. */
import { readJson, writeJsonAtomic } from '../../main/base/files.ts';
import type { Display, Window } from '../../platform/index.ts';

export type WindowPlace = {
  x?: number;
  y?: number;
  width: number;
  height: number;
  isMaximized: boolean;
  isFullScreen: boolean;
};

const SAVE_MS = 500;
const LEAST = { width: 800, height: 600 };

/** Leaves out a position that is no longer on any display. */
export function loadWindowPlace(file: string, displays: Display[]): WindowPlace | null {
  const stored = readJson(file, (value) => (typeof value === 'object' ? (value as Partial<WindowPlace>) : null));
  if (!stored) return null;
  const { x, y, width = 0, height = 0 } = stored;
  // On the first start, the displays are still unknown.
  const isSeen =
    typeof x === 'number' &&
    typeof y === 'number' &&
    (displays.length === 0 ||
      displays.some(
        ({ bounds }) => x >= bounds.x && x < bounds.x + bounds.width && y >= bounds.y && y < bounds.y + bounds.height,
      ));
  return {
    ...(isSeen && { x, y }),
    width: Math.max(LEAST.width, Number(width) || 0),
    height: Math.max(LEAST.height, Number(height) || 0),
    isMaximized: stored.isMaximized === true,
    isFullScreen: stored.isFullScreen === true,
  };
}

/** `isQuitting`: on shutdown, some desktops leave full screen first, and the next start must not forget it. */
export function keepWindowPlace(
  file: string,
  window: Window,
  { fullscreen, isQuitting }: { fullscreen: boolean; isQuitting: () => boolean },
): void {
  const save = () => {
    clearTimeout(timer);
    const { x, y, width, height } = window.normalBounds;
    const place: WindowPlace = { x, y, width, height, isMaximized: window.maximized, isFullScreen: fullscreen };
    writeJsonAtomic(file, place, { indent: 2 });
  };
  let timer: NodeJS.Timeout | undefined;
  const soon = () => {
    clearTimeout(timer);
    timer = setTimeout(save, SAVE_MS).unref();
  };
  for (const event of ['move', 'resize'] as const) window.on(event, soon);
  for (const event of ['maximize', 'unmaximize', 'close'] as const) window.on(event, save);
  const turn = (on: boolean) => () => {
    if (isQuitting()) return;
    fullscreen = on;
    save();
  };
  window.on('enter-full-screen', turn(true));
  window.on('leave-full-screen', turn(false));
}
