/** Reports what is under a right click, unless the page shows its own menu. The engine's menu never appears. */
import type { ReportedMenu, ReportedPlace } from '../shared/guest-reports.ts';
import { report } from './report.ts';
import { typedWord } from './typed-word.ts';

/** No quotation is longer, and a whole book would block the window. */
const LONGEST_SELECTION = 100_000;

/** How long a busy window may take to show the menu. */
const OPENING_MS = 1000;
/** Until then, a press here is meant for the menu. 0 if there is none. */
let opensUntil = 0;

/**
 * The user may press a row of the menu before the engine has drawn it: then the press arrives here (seen in 156). It is passed on to the
 * menu, and the page hears nothing of it. Call this before anything else listens for clicks.
 */
export function passOnMenuPresses(): void {
  let isForMenu = false;
  // True for a menu of another frame in this page, which may reach over this one. False once the menu has closed.
  quibHost.on('quib:menu-opens', (opens) => {
    opensUntil = opens ? performance.now() + OPENING_MS : 0;
  });
  const take = (event: MouseEvent) => {
    if (!event.isTrusted) return;
    if (event.type === 'pointerdown') {
      isForMenu = event.button === 0 && event.timeStamp < opensUntil;
      opensUntil = 0;
      if (isForMenu) report('quib:menu-press', placeInPage(event));
    }
    const isByKey = event.type === 'click' && event.detail === 0;
    if (!isForMenu || isByKey) return;
    event.preventDefault();
    event.stopImmediatePropagation();
  };
  for (const type of ['pointerdown', 'mousedown', 'pointerup', 'mouseup', 'click'] as const)
    addEventListener(type, take, { capture: true, passive: false });
}

export function reportContextMenu(): void {
  addEventListener('contextmenu', (event) => {
    if (!event.isTrusted || event.defaultPrevented) return;
    event.preventDefault();
    report('quib:context-menu', describe(event));
    opensUntil = performance.now() + OPENING_MS;
  });
}

function describe(event: MouseEvent): ReportedMenu {
  const path = event.composedPath().filter((target) => target instanceof Element);
  const target = path[0];
  const link = path.find((element) => element instanceof HTMLAnchorElement && element.href) as
    | HTMLAnchorElement
    | undefined;
  const field = path.find((element) => element instanceof HTMLInputElement || element instanceof HTMLTextAreaElement) as
    | HTMLInputElement
    | undefined;
  const editable = field
    ? !field.readOnly && !field.disabled
    : (target as HTMLElement | undefined)?.isContentEditable === true;
  const secret = field?.type === 'password';
  const selectionText = field && !secret ? selectedIn(field) : String(getSelection() ?? '');
  const pointer = event as PointerEvent;
  return {
    ...placeInPage(event),
    linkURL: link?.href ?? '',
    ...media(target),
    editable,
    canCopy: selectionText !== '' && !secret,
    typed: editable && !secret ? typedWord() : null,
    selectionText: secret ? '' : selectionText.slice(0, LONGEST_SELECTION),
    formControlType: field ? (field.tagName === 'TEXTAREA' ? 'text-area' : `input-${field.type}`) : 'none',
    menuSourceType: pointer.pointerType === 'touch' ? 'touch' : event.button === 2 ? 'mouse' : 'keyboard',
  };
}

/**
 * The click's position in the page. Frames of the page's own site add the offsets of the frames around them; those of other sites only know
 * the screen.
 */
function placeInPage(event: MouseEvent): ReportedPlace {
  let { clientX: x, clientY: y } = event;
  for (let view: Window = window; view !== view.top; view = view.parent) {
    let frame: Element | null = null;
    try {
      frame = view.frameElement;
    } catch {
      /* another site's */
    }
    if (!frame) return { x: event.screenX, y: event.screenY, onScreen: true };
    const box = frame.getBoundingClientRect();
    x += box.left + frame.clientLeft;
    y += box.top + frame.clientTop;
  }
  return { x, y, onScreen: false };
}

function media(target: Element | undefined): Pick<ReportedMenu, 'srcURL' | 'mediaType'> {
  if (target instanceof HTMLImageElement) return { mediaType: 'image', srcURL: target.currentSrc };
  if (target instanceof HTMLVideoElement) return { mediaType: 'video', srcURL: target.currentSrc };
  if (target instanceof HTMLAudioElement) return { mediaType: 'audio', srcURL: target.currentSrc };
  if (target instanceof HTMLCanvasElement) return { mediaType: 'canvas', srcURL: '' };
  if (target instanceof HTMLEmbedElement) return { mediaType: 'plugin', srcURL: target.src };
  return { mediaType: 'none', srcURL: '' };
}

function selectedIn(field: HTMLInputElement): string {
  return field.selectionStart === null ? '' : field.value.slice(field.selectionStart, field.selectionEnd ?? undefined);
}
