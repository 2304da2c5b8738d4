/** Where windows were and what their frames showed, and how to fit them on the current displays. */
import type { Display, Displays, Rect, Window } from '../../platform/index.ts';
import type { WindowViewState } from '../../shared/records.ts';
import { clampRatio } from '../../shared/split.ts';
import { markDamaged, readJson, writeJsonAtomic } from '../base/files.ts';

/**
 * Applies on reading and on writing. loadWinStatesFrom caps its expected count with it too, so
 * that a file with a longer list isn't taken for a damaged one.
 */
export const MAX_RESTORED_WINDOWS = 12;
/**
 * A stored size below these minimums is rejected by validWinState, while captureWinState and
 * clampIntoWorkArea raise a smaller one to them.
 */
const MIN_WIDTH = 320;
const MIN_HEIGHT = 240;
const MAX_SIZE = 16_384;
/** The chrome page defines which panels exist, and drops unknown ones. */
const PANEL_KIND = /^[a-z][a-z-]{0,39}$/;

/**
 * The id is text even if the platform gives a number: validAnchor and currentDisplays both convert
 * it, since targetDisplay compares ids with ===.
 */
export type DisplayAnchor = { id: string; workArea: Rect; scaleFactor: number };

export type WinState = {
  /** Stays the same when the window is restored, since what was typed in it belongs there. */
  id?: string;
  /** The window's position. By default, the system chooses one. */
  x?: number;
  y?: number;
  width: number;
  height: number;
  maximized?: boolean;
  display?: DisplayAnchor;
  view?: WindowViewState;
};

export type PlacementDisplay = DisplayAnchor & { primary?: boolean };

/**
 * Builds a new object from the parts that pass. A part with a wrong field is dropped whole, while
 * a number out of range is clamped. A null split or panel is kept as null, which differs from a
 * missing key.
 */
export function sanitizeWindowViewState(value: unknown): WindowViewState {
  const raw = record(value);
  const view: WindowViewState = {};
  if (typeof raw.activeTabId === 'string' && raw.activeTabId.length <= 200) view.activeTabId = raw.activeTabId;
  if (typeof raw.fullscreen === 'boolean') view.fullscreen = raw.fullscreen;
  const { left, right, ratio } = record(raw.split);
  if (raw.split === null) view.split = null;
  else if (isId(left) && (right === null || isId(right)))
    view.split = { left, right, ratio: clampRatio(ratio as number) };
  const { side, mode, autohide, width } = record(raw.sidebar);
  if (
    oneOf(side, ['left', 'right']) &&
    oneOf(mode, ['full', 'min', 'top']) &&
    typeof autohide === 'boolean' &&
    isNumber(width)
  ) {
    // A width of 900 becomes 560, and one of 100 becomes 220.
    view.sidebar = { side, mode, autohide, width: clamp(width, 220, 560) };
  }
  if (raw.panel === null) view.panel = null;
  // For a null panel, record gives an empty object, so the test below fails and the null set above
  // stays.
  const { kind, pos, size } = record(raw.panel);
  if (typeof kind === 'string' && PANEL_KIND.test(kind) && oneOf(pos, ['bottom', 'left', 'right']) && isNumber(size)) {
    view.panel = { kind, pos, size: clamp(size, 160, 1200) };
  }
  return view;
}

/** The tabs a window shows: two for a split. */
export function sanitizeTabIds(value: unknown): string[] {
  // Duplicates go before the cut, so that a repeated id doesn't take the second place: ['a', 'a',
  // 'b', 'c'] gives ['a', 'b'].
  const ids = Array.isArray(value) ? value.filter(isId) : [];
  return [...new Set(ids)].slice(0, 2);
}

export function resolveWindowViewState(
  value: unknown,
  tabIds: string[],
  fallbackTabId?: string | null,
): WindowViewState {
  const { activeTabId, ...view }: WindowViewState = sanitizeWindowViewState(value);
  // The saved tab wins if the window still has it, then the fallback, then the first tab. With a
  // saved 't9', a fallback 't2' and the tabs 't1' and 't2', the result is 't2'. Without tabs,
  // activeTabId is left out.
  const active = [activeTabId, fallbackTabId].find((id) => id && tabIds.includes(id)) ?? tabIds[0];
  return active ? { ...view, activeTabId: active } : view;
}

export function validWinState(value: unknown): WinState | null {
  const raw = record(value);
  // Width and height are the only required fields. Any other field that is invalid is left out or
  // gets a default, and the window is kept.
  if (!isNumber(raw.width) || !isNumber(raw.height) || raw.width < MIN_WIDTH || raw.height < MIN_HEIGHT) return null;
  const state: WinState = {
    width: Math.min(raw.width, MAX_SIZE),
    height: Math.min(raw.height, MAX_SIZE),
    maximized: raw.maximized === true,
  };
  if (isId(raw.id)) state.id = raw.id;
  if (isNumber(raw.x)) state.x = raw.x;
  if (isNumber(raw.y)) state.y = raw.y;
  const display = validAnchor(raw.display);
  if (display) state.display = display;
  // A file without a view gives a state without one, whereas a view of null becomes an empty
  // object.
  if (Object.hasOwn(raw, 'view')) state.view = sanitizeWindowViewState(raw.view);
  return state;
}

/** Reads the files of all versions; the oldest contained just one window. */
export function decodeWindowStates(value: unknown): WinState[] {
  const raw = record(value);
  // Without a known version and a list, the value itself is tried as the one window.
  const list = [4, 3, 2].includes(raw.version as number) && Array.isArray(raw.windows) ? raw.windows : [value];
  // Invalid entries go before the cut, so that they don't use up places.
  return list
    .map(validWinState)
    .filter((state) => state !== null)
    .slice(0, MAX_RESTORED_WINDOWS);
}

export function loadWinStatesFrom(file: string): WinState[] {
  let stored = 0;
  const states =
    readJson(file, (value) => {
      const { windows } = record(value);
      // Counts what the file claims to hold, for comparison with what could be decoded. With three
      // windows of which one is 200 wide, two are decoded, and 2 < 3 marks the file as damaged. An
      // empty list counts 0 and is fine. If the callback never runs, the count stays 0 as well.
      stored = Array.isArray(windows) ? Math.min(windows.length, MAX_RESTORED_WINDOWS) : 1;
      return decodeWindowStates(value);
    }) ?? [];
  if (states.length < stored) markDamaged(file);
  return states;
}

/**
 * The work area outranks the minimum size: in an area 300 wide, the window gets 300, not 320. The
 * far edge is applied before the near one, and as the size already fits, both hold. In an area
 * from 0 to 1920, a window 800 wide at x 1800 moves to 1120.
 */
export function clampIntoWorkArea(rect: Rect, area: Rect): Rect {
  const width = Math.min(area.width, Math.max(MIN_WIDTH, Math.round(rect.width)));
  const height = Math.min(area.height, Math.max(MIN_HEIGHT, Math.round(rect.height)));
  return {
    x: Math.round(Math.max(area.x, Math.min(rect.x, area.x + area.width - width))),
    y: Math.round(Math.max(area.y, Math.min(rect.y, area.y + area.height - height))),
    width,
    height,
  };
}

/**
 * Tries the display with the saved id, then the one showing most of the window, then the one most
 * like the saved display, then the primary or first one. The list must not be empty.
 */
export function targetDisplay<D extends PlacementDisplay>(state: WinState, displays: D[]): D {
  const { x, y, display: anchor } = state;
  const same = anchor && displays.find((display) => display.id === anchor.id);
  if (same) return same;
  if (x !== undefined && y !== undefined) {
    const shown = best(displays, (display) =>
      overlap({ x, y, width: state.width, height: state.height }, display.workArea),
    );
    if (shown.score > 0) return shown.item;
  }
  if (anchor) {
    const { workArea: old, scaleFactor } = anchor;
    // Adds up the relative differences and negates the sum, so that the highest score is the
    // closest match. For a saved area of 1920 × 1080, one of 1920 × 1040 scores about -0.04 and
    // one of 2560 × 1440 about -0.67, if the scale factors are equal.
    return best(
      displays,
      ({ workArea: area, scaleFactor: scale }) =>
        -(
          Math.abs(area.width / old.width - 1) +
          Math.abs(area.height / old.height - 1) +
          Math.abs(scale / scaleFactor - 1)
        ),
    ).item;
  }
  return displays.find((display) => display.primary) ?? displays[0]!;
}

/** Fits a saved window onto the current displays, so that it always opens in view. */
export function restoreWindowPlacement(state: WinState, displays: PlacementDisplay[]): WinState {
  // Displays without a real area or scale are left out, as the new position is calculated from
  // these numbers. If none remains, the state is returned as it was.
  const usable = displays.filter(
    ({ workArea, scaleFactor }) => isArea(workArea) && isNumber(scaleFactor) && scaleFactor > 0,
  );
  if (usable.length === 0) return state;
  const { workArea: area } = targetDisplay(state, usable);
  const { x, y, width, height, display: anchor } = state;
  if (x === undefined || y === undefined) {
    // Only the size of this result is used. The 0, 0 is a filler and must not reach the state, or
    // the system could no longer choose the position.
    const size = clampIntoWorkArea({ x: 0, y: 0, width, height }, area);
    return { ...state, width: size.width, height: size.height };
  }
  let rect: Rect = { x, y, width, height };
  if (anchor) {
    const old = anchor.workArea;
    // Offset and size grow with the work area. From an area of 1920 × 1080 at 0, 0 to one of 2560
    // × 1440 at 1920, 0, the factor is 4/3: a window at x 480 and 960 wide lands at x 2560 and is
    // 1280 wide. If the area is unchanged, both factors are 1.
    const sx = area.width / old.width;
    const sy = area.height / old.height;
    rect = { x: area.x + (x - old.x) * sx, y: area.y + (y - old.y) * sy, width: width * sx, height: height * sy };
  } else if (overlap(rect, area) === 0) {
    // Without a saved display there is nothing to scale from, so a window that the area doesn't
    // show at all is centred. One that is partly visible keeps its place until the clamp below.
    rect = { ...rect, x: area.x + (area.width - width) / 2, y: area.y + (area.height - height) / 2 };
  }
  return { ...state, ...clampIntoWorkArea(rect, area) };
}

export function currentDisplays(displays: Displays): PlacementDisplay[] {
  return displays
    .all()
    .map(({ id, workArea, scale, primary }: Display) => ({ id: String(id), workArea, scaleFactor: scale, primary }));
}

export function restorableBounds(state: WinState | null, displays: Displays): WinState | null {
  if (!state) return null;
  try {
    // If the displays can't be read, the saved state is used unadjusted, so that the window can
    // still be opened.
    return restoreWindowPlacement(state, currentDisplays(displays));
  } catch {
    return state;
  }
}

export function captureWinState(
  window: Window,
  view: WindowViewState | undefined,
  displays: PlacementDisplay[] = [],
): WinState | null {
  if (window.destroyed) return null;
  const { maximized, fullscreen, bounds, normalBounds } = window;
  // A maximized or fullscreen window is saved with the bounds it returns to, not with those that
  // fill the display.
  const { x, y, width, height } = maximized || fullscreen ? normalBounds : bounds;
  // A smaller window would be rejected when the file is read, and so be lost.
  const state: WinState = { x, y, width: Math.max(width, MIN_WIDTH), height: Math.max(height, MIN_HEIGHT), maximized };
  if (displays.length > 0) {
    // Passes the present bounds without an anchor, so overlap decides first.
    const { id, workArea, scaleFactor } = targetDisplay({ ...bounds }, displays); // a maximized window can move to another display
    state.display = { id, workArea, scaleFactor };
  }
  // The stored flag replaces the one in the view: it is true if the window is fullscreen now and
  // the view doesn't say false. A view without the flag doesn't prevent it.
  return { ...state, view: { ...sanitizeWindowViewState(view), fullscreen: fullscreen && view?.fullscreen !== false } };
}

/** Moves a window that is entirely off-screen to the middle of a display. */
export function bringIntoSight(window: Window, displays: PlacementDisplay[]): void {
  const { bounds, destroyed, maximized, minimized, fullscreen } = window;
  if (destroyed || maximized || minimized || fullscreen || displays.length === 0) return; // the desktop takes care of the others
  // Any overlap with a work area is enough to leave the window alone.
  if (displays.some(({ workArea }) => overlap(bounds, workArea) > 0)) return;
  // These bounds have no anchor and overlap no display, so targetDisplay falls through to the
  // primary or first one, and the window is centred there.
  const { x, y, width, height } = restoreWindowPlacement({ ...bounds }, displays);
  window.setBounds({ x, y, width, height });
}

/**
 * Whether the windows in the file were open when the program ended. If the user closed the last window, it is in the file too, but was not
 * open.
 */
export const wereOpen = (file: string): boolean => readJson(file, (value) => record(value).open === true) === true;

/** Saves where the windows are. An error only loses their positions, so it isn't reported. */
export function saveWinStatesTo(
  file: string,
  windows: Window[],
  known: (window: Window) => { id?: string; view?: WindowViewState; opening?: WinState },
  displays: Displays,
  open = true,
): void {
  let screens: PlacementDisplay[] = [];
  try {
    screens = currentDisplays(displays);
  } catch {
    /* the window is saved without the display that it was on */
  }
  try {
    const states = windows
      .map((window) => {
        const { id, view, opening } = known(window);
        // A window that still has an opening state is saved with that instead of its present
        // bounds. A destroyed one without it gives null, which the filter removes.
        const state = opening ?? captureWinState(window, view, screens);
        return state && { ...state, id };
      })
      .filter((state) => state !== null);
    writeJsonAtomic(file, { version: 4, open, windows: states.slice(0, MAX_RESTORED_WINDOWS) });
  } catch {
    /* a failure costs no more than the places of the windows */
  }
}

function validAnchor(value: unknown): DisplayAnchor | null {
  const { id, workArea, scaleFactor } = record(value);
  // An anchor without a usable area is dropped, because restoreWindowPlacement divides by its
  // width and height.
  if ((typeof id !== 'string' && !isNumber(id)) || !isArea(workArea)) return null;
  const { x, y, width, height } = workArea;
  return {
    id: String(id),
    workArea: { x, y, width, height },
    scaleFactor: isNumber(scaleFactor) && scaleFactor > 0 ? Math.min(scaleFactor, 8) : 1,
  };
}

function overlap(a: Rect, b: Rect): number {
  const width = Math.min(a.x + a.width, b.x + b.width) - Math.max(a.x, b.x);
  const height = Math.min(a.y + a.height, b.y + b.height) - Math.max(a.y, b.y);
  // Both sides are tested, since two negative ones would multiply to a positive area. Rectangles
  // that merely touch give 0.
  return width > 0 && height > 0 ? width * height : 0;
}

/** The item with the highest score; of several, the first. */
function best<T>(items: T[], scoreOf: (item: T) => number): { item: T; score: number } {
  // Needs at least one item, as reduce without an initial value throws on an empty list. The
  // callers check for displays beforehand.
  return items
    .map((item) => ({ item, score: scoreOf(item) }))
    .reduce((top, next) => (next.score > top.score ? next : top));
}

/**
 * Lets callers destructure any value without a check: null, text and numbers give an empty object,
 * whose fields are undefined.
 */
const record = (value: unknown) =>
  typeof value === 'object' && value !== null ? (value as Record<string, unknown>) : {};
const isId = (value: unknown): value is string => typeof value === 'string' && value.length >= 1 && value.length <= 200;
/**
 * Number.isFinite doesn't convert, so numeric text is refused along with NaN and infinity.
 */
const isNumber = (value: unknown): value is number => Number.isFinite(value);
const clamp = (value: number, low: number, high: number) => Math.min(high, Math.max(low, value));
const oneOf = <T extends string>(value: unknown, values: T[]): value is T => values.includes(value as T);
function isArea(value: unknown): value is Rect {
  const { x, y, width, height } = record(value);
  return isNumber(x) && isNumber(y) && isNumber(width) && isNumber(height) && width > 0 && height > 0;
}
