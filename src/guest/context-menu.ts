/** Reports what is under a right click, unless the page shows its own menu. The engine's menu never appears. */
import type { ReportedMenu } from '../shared/guest-reports.ts';
import { report } from './report.ts';
import { typedWord } from './typed-word.ts';

/** No quotation is longer, and a whole book would block the window. */
const LONGEST_SELECTION = 100_000;

export function reportContextMenu(): void {
  addEventListener('contextmenu', (event) => {
    if (!event.isTrusted || event.defaultPrevented) return;
    event.preventDefault();
    report('quib:context-menu', describe(event));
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
function placeInPage(event: MouseEvent): { x: number; y: number; onScreen: boolean } {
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
