/** Turns what our script in the pages tells into the pages' events. */
import type { GuestReports, ReportedMenu, ReportedPlace } from '../../shared/guest-reports.ts';
import { mouseButtonToCommand, TAKES_KEYBOARD } from '../../shared/keys.ts';
import { LATE_KEY } from '../../shared/guest-wire.ts';
import { readTyped, type TimedKey } from '../../shared/page-key.ts';
import { PDF_VIEWER } from '../../shared/page-questions.ts';
import { pastTime, sharedTime } from '../../shared/press-time.ts';
import type { Contents, ContextMenu } from '../contents.ts';
import type { Point } from '../window.ts';
import type { PageChannels } from './channels.ts';
import type { EngineWindow } from './engine-window.ts';
import { FrameKeyboard } from './frame-keyboard.ts';
import type { FrameRecord } from './frames.ts';
import type { KeyboardCheck } from './keyboard-check.ts';
import { LateKeys } from './late-keys.ts';
import type { Page } from './page.ts';
import { noteSavedPdf } from './pdf-viewer.ts';
import type { EngineWindows } from './windows.ts';

/**
 * Commands that leave the page are emitted after its queued events: that the user has typed there, and that its document has loaded, which
 * would close the prompt about leaving.
 */
const LEADS_ON: ReadonlySet<string> = new Set(['reload', 'hard-reload', 'back', 'forward']);

/**
 * Registers the listeners, which share `last`, `moves` and `dragged`. Focus, input and shortcut
 * reports don't act on arrival: they hand a callback to `check`, so the shared state is read and
 * changed when that callback runs. Values such as the time of a focus change must therefore be
 * taken before.
 */
export function hearReports(channels: PageChannels, windows: EngineWindows, check: KeyboardCheck): void {
  const hear = <Name extends keyof GuestReports>(
    name: Name,
    listener: (page: Page, frame: FrameRecord, ...details: GuestReports[Name]) => void,
  ) =>
    channels.listen(name, 'any', ({ contents, frame }, ...details) =>
      listener(contents as Page, frame as FrameRecord, ...(details as GuestReports[Name])),
    );

  followPlayers(channels);
  // For reports that amount to a key press. Pages that may not hear keys are ignored. The others
  // pass through two queues, first `check` and then the late keys, and the press is noted just
  // before the listener runs, so the listener already finds it in `presses`.
  const hearKeys: typeof hear = (name, listener) =>
    hear(name, (page, frame, ...details) => {
      if (!page.mayHearKeys) return;
      const heard = () => {
        page.presses.heard(true, frame.origin);
        listener(page, frame, ...details);
      };
      check.whenTyped(page, () => late.inTurn(page, heard));
    });
  const late = new LateKeys();
  // The page gets its answer only when the key has been dealt with. `heard` is set inside the
  // queued callback, so it can't be awaited before the page's turn has come. If that callback
  // never ran, it is still undefined and the wait ends at once.
  channels.handle(LATE_KEY, 'any', async ({ contents }, said, isReleased) => {
    const page = contents as Page;
    const key = readTyped(said as TimedKey);
    if (!key || !page.mayHearKeys) return;
    let heard: Promise<void> | undefined;
    check.whenTyped(page, () => (heard = late.press(page, key, isReleased === true)));
    await new Promise<void>((resolve) => check.inTurn(page, resolve));
    await heard;
  });
  const keyboard = new FrameKeyboard();
  // The newest input and its page. `isTab` is true for Tab without Ctrl, so that a focus change
  // right after it counts as choosing the page, while one after Ctrl+Tab does not.
  let last: { page: Page | null; time: number; isTab?: boolean } = { page: null, time: 0 };
  /**
   * Set after a click in a page next to the focused one. Keys that the focused page still receives before the focus moves are meant for the
   * clicked page.
   */
  let moves: { from: Page; to: Page } | null = null;
  /** Where the user has begun to drag something. A page could report a drop at any time to get the keyboard. */
  let dragged: Page | null = null;
  // Takes the page used before from `last`, so it has to run before `last` is replaced. Keys are
  // only redirected between two different pages of the same window, neither of them a chrome page,
  // and only if the earlier one is still shown.
  const pressed = (page: Page, time: number) => {
    const from = last.page;
    moves = null;
    page.emit('chosen', time);
    if (!from?.shown || from === page || from.window !== page.window) return;
    if (from.kind === 'chrome' || page.kind === 'chrome') return; // the frame handles that itself
    // From here until `from` reports quib:typed-all, or another press or shortcut comes, what
    // `from` reports as typed is pressed in `to`.
    moves = { from, to: page };
    void from.send('quib:send-keys', time);
    if (!from.focused) void from.send('quib:keep-keys', sharedTime()); // it receives no more keys
  };
  /** Only the focused document receives the Ctrl key, but the mouse wheel may be over any other one. */
  const tellOfControl = ({ session, window }: Page) => {
    for (const page of session.pages)
      if (page.window === window && (page.shown || page.kind === 'chrome')) void page.send('quib:control');
  };
  // Title, icons and filling the screen count only when the top document reports them, so a frame
  // inside the page can't change them.
  hear('quib:title', (page, frame, title) => frame.top && page.told('title', title));
  hear('quib:favicons', (page, frame, icons) => frame.top && page.told('favicons', icons));
  hear('quib:fullscreen', (page, frame, on) => frame.top && page.saysItFills(on));
  hear('quib:printing', (page, _frame, on) => page.told('printing', on));
  hear('quib:expects-sent', (page) => page.watchSent());
  hear('quib:requests-done', (page) => void page.session.cookies.look());
  hear('quib:secret-key', (page, _frame, number) => check.answered(page, number));
  hear('quib:focus', (page, frame, focused) => {
    // Taken on arrival, since `move` may run later and would then give the focus change too late a
    // time.
    const at = sharedTime();
    const move = () => {
      if (focused) check.came(page);
      page.setFocused(frame.id, focused, at);
      if (focused && last.isTab) page.emit('chosen', at);
      windows.focusMoved(page);
      if (focused) keyboard.came(page, frame);
      else if (page.kind === 'chrome') keyboard.leftWindow(page);
    };
    if (focused) check.whenHere(page, move);
    else check.inTurn(page, move);
  });
  hearKeys('quib:shortcut', (page, frame, command, time) => {
    // A shortcut also ends the passing on of keys after a click, even if it turns out below to be
    // outdated.
    moves = null;
    // The user has moved on to another page since that key press.
    if (last.page !== page && pastTime(last.time) > time) return;
    if (TAKES_KEYBOARD.has(command)) {
      keyboard.leaves(page);
      if (!frame.top) void page.send('quib:send-keys', time); // the focus may pass through the page's other documents
    }
    // The window is looked up when the command is emitted. A page that has none by then emits
    // nothing.
    const tell = () => (page.window as EngineWindow | null)?.emit('app-command', command, page, time);
    if (LEADS_ON.has(command)) page.inTurn(tell);
    else tell();
  });
  hearKeys('quib:mouse-nav', (page, _frame, button) => {
    const command = mouseButtonToCommand(button);
    if (command) page.inTurn(() => (page.window as EngineWindow | null)?.emit('app-command', command, page));
  });
  hearKeys('quib:typed', (page, _frame, said) => {
    const typed = readTyped(said);
    if (!typed) return;
    // The user clicked another page before this key, so it is pressed there and the window hears
    // nothing of it.
    if (moves?.from === page) return moves.to.press(typed);
    (page.window as EngineWindow | null)?.emit('typed', typed);
  });
  hear('quib:strayed', (page, _frame, said) => {
    const typed = readTyped(said);
    if (typed) check.whenHere(page, () => keyboard.strayed(page, typed));
  });
  // Ends what quib:send-keys began. After a click, the old page is told to keep its keys from now
  // on; otherwise the window learns that no more typed keys are coming.
  hear('quib:typed-all', (page) => {
    if (moves?.from === page) {
      moves = null;
      void page.send('quib:keep-keys', sharedTime());
    } else (page.window as EngineWindow | null)?.emit('typed-all');
  });
  hear('quib:input', (page, frame, type, details, time) => {
    if (!page.mayHearKeys) return;
    const hearInput = () => {
      // Any further input means that the drag is over, so a drop reported after it no longer
      // counts as a press.
      dragged = null;
      // Must stay ahead of the update of `last`: otherwise the page would be compared with itself
      // and no keys would be passed on.
      if (type === 'mouseDown') pressed(page, time);
      // An input that is not newer than the last one is still passed on below, but does not make
      // its page the one used last.
      if (time > pastTime(last.time)) {
        last = { page, time, isTab: details.key?.key === 'Tab' && !details.key.control };
        windows.usedNow(page);
      }
      page.presses.heard(type === 'keyDown', frame.origin);
      if (type === 'mouseDown') keyboard.pressed(page, frame);
      else if (details.key?.key === 'Tab') keyboard.tabbed(page);
      else if (details.key?.key === 'Control' && !details.key.repeat) tellOfControl(page);
      page.told('input', { type, ...details });
    };
    if (type === 'mouseDown') check.whenHere(page, hearInput);
    else if (type === 'keyDown') check.whenTyped(page, hearInput);
    else check.inTurn(page, hearInput); // a finger may only scroll
  });
  hear('quib:wheel', ({ window }) => {
    if (window) (window as EngineWindow).wheelAt = performance.now();
  });
  hear('quib:wheel-zoom', (page, _frame, isCloser) => {
    // Passed on as Ctrl with + or -, so whoever handles those keys also handles the wheel. It
    // skips the input path above, as nothing was pressed: `last` and `presses` stay as they are.
    const key = { key: isCloser ? '+' : '-', meta: false, control: true, shift: false, alt: false, repeat: false };
    if (page.shown) page.told('input', { type: 'keyDown', key });
  });
  hear('quib:drag-came', (page) => page.element?.tell('drag-came'));
  hear('quib:dragged', (page) => check.whenHere(page, () => (dragged = page)));
  hear('quib:dropped', (page, _frame, time) => {
    // Only a drop in another page than the one where the drag began counts as a press. Without a
    // drag, `dragged` is null and the report has no effect.
    if (dragged && dragged !== page) pressed(page, time);
    dragged = null;
  });
  hear('quib:written', (page) => page.told('written'));
  hear('quib:pdf-place', (page, _frame, isWanted, place) =>
    page.send('quib:pdf-place', isWanted === true, Number(place)),
  );
  hear('quib:pdf-again', (page) => page.goToFieldEnd());
  hear('quib:pdf-opened', (page) => page.followSavedPdf());
  hear('quib:pdf-saved', async (page) => {
    const path = await noteSavedPdf(page);
    if (path) page.emit('saved', path);
  });
  hear('quib:outside', (page, _frame, url) => page.told('outside', url));
  // The latest menu of each page, until it has been told. Completing it may take questions to the
  // page, and a menu press could arrive meanwhile.
  const opening = new WeakMap<Page, Promise<void>>();
  hear('quib:context-menu', (page, frame, menu) => {
    if (!page.shown) return;
    menuFrames.set(page, frame.id);
    if (page.window?.kind !== 'shell') void page.send('quib:menu-opens', false); // small windows have no menus
    opening.set(
      page,
      complete(page, frame, menu).then((whole) => page.told('context-menu', whole)),
    );
  });
  hear('quib:menu-press', async (page, _frame, place) => {
    const point = await placeIn(page, place);
    // Keeps the press behind its menu. Without a menu there is nothing to wait for.
    await opening.get(page);
    page.told('menu-press', point);
  });
}

/** A page is playing until the last of its documents has stopped. An unloaded document reports nothing more. */
function followPlayers(channels: PageChannels): void {
  // For each page, its documents by the signal that ends them, and whether each is playing. If two
  // play and one stops, the other's true is still in the map and nothing is told; when that one
  // stops too, the page is told false.
  const known = new WeakMap<Contents, Map<AbortSignal, boolean>>();
  channels.listen('quib:playing', 'any', ({ contents, document: { gone } }, hasBegun) => {
    const documents = known.get(contents) ?? new Map<AbortSignal, boolean>();
    known.set(contents, documents);
    const note = (plays: boolean) => {
      // Has to read the old value before the next line overwrites it. A document that never played
      // thus can't report a stop.
      const stops = documents.get(gone) === true && !plays;
      documents.set(gone, plays);
      if (plays || (stops && ![...documents.values()].includes(true))) (contents as Page).told('playing', plays);
    };
    if (!documents.has(gone))
      gone.addEventListener('abort', () => {
        // Noted before the entry is deleted, since a stop only counts if the map still says that
        // the document was playing.
        note(false);
        documents.delete(gone);
      });
    note(hasBegun === true);
  });
}

/** The frame where each page's last menu was opened. */
const menuFrames = new WeakMap<Page, string>();

/** Replaces the word that the last context menu was about. */
export const replaceWord = (page: Page, word: string): void =>
  page.sendTo(menuFrames.get(page) ?? '', 'quib:replace-word', word);

/**
 * The converted point comes after the menu's own fields and so replaces their x and y. Cutting
 * needs a field and something to copy, pasting only a field: an empty field allows just pasting,
 * and selected text outside a field just copying.
 */
async function complete(page: Page, frame: FrameRecord, menu: ReportedMenu): Promise<ContextMenu> {
  const { canCopy, onScreen: _, ...rest } = menu;
  const point = await placeIn(page, menu);
  const isInPdf = menu.srcURL.startsWith(PDF_VIEWER) && menu.menuSourceType === 'mouse';
  return {
    ...rest,
    ...point,
    ...(isInPdf && { linkURL: await page.linkInPdf(point) }),
    pageURL: page.url,
    frameURL: frame.top ? '' : frame.url,
    editFlags: { canCut: menu.editable && canCopy, canCopy, canPaste: menu.editable },
  };
}

/**
 * Screen places become places in the page: 500, 300 on a page that starts at 120, 80 gives 380,
 * 220. If the start can't be found, the numbers stay as reported.
 */
async function placeIn(page: Page, { x, y, onScreen }: ReportedPlace): Promise<Point> {
  const origin = onScreen ? await page.screenOrigin().catch(() => ({ x: 0, y: 0 })) : { x: 0, y: 0 };
  return { x: x - origin.x, y: y - origin.y };
}
