/**
 * Inside an embedded page, the engine (156) can't print frames of other processes: it waits for them forever, and its dialog shows no page
 * at all. So they are left out, and their space stays empty. Where the content comes from the page itself, such as a letter in webmail, a
 * copy is printed instead.
 */
import { copyFrame, showCopy } from './frame-copy.ts';

declare global {
  /** The frames of other processes with their copies, if the main process has prepared the page for printing. */
  var quibApart: Map<HTMLElement, HTMLIFrameElement | null> | undefined;
}

export function printWithoutStrangers(): void {
  let undo: (() => void)[] = [];
  const setStyle = ({ style }: HTMLElement, name: 'display' | 'visibility', value: string) => {
    const [before, priority] = [style.getPropertyValue(name), style.getPropertyPriority(name)];
    style.setProperty(name, value, 'important');
    undo.push(() => style.setProperty(name, before, priority));
  };
  addEventListener('beforeprint', () => {
    if (undo.length > 0) return;
    const { quibApart } = globalThis;
    const frames = framesIn(document);
    const strangers = quibApart ? [...quibApart.keys(), ...frames.filter(isPaper)] : frames.filter(isStranger);
    const fits: (() => void)[] = [];
    for (const frame of strangers) {
      const { srcdoc } = frame as HTMLIFrameElement;
      const copy = quibApart?.get(frame) ?? (srcdoc ? copyFrame(frame, srcdoc) : null); // without pictures, but in time
      if (!copy) {
        setStyle(frame, 'visibility', 'hidden');
        continue;
      }
      const { clientHeight } = frame;
      setStyle(frame, 'display', 'none');
      fits.push(showCopy(copy, clientHeight));
      undo.push(() => copy.remove());
    }
    // Comes once the page is as wide as the paper, and again if the user chooses another one.
    const media = matchMedia('print');
    media.onchange = ({ matches }) => {
      if (matches) for (const fit of fits) fit();
    };
    undo.push(() => {
      media.onchange = null;
    });
  });
  addEventListener('afterprint', () => {
    for (const act of undo) act();
    undo = [];
    globalThis.quibApart = undefined;
  });
}

const framesIn = (root: Document | ShadowRoot): HTMLIFrameElement[] => [
  ...root.querySelectorAll<HTMLIFrameElement>('iframe, frame'),
  ...[...root.querySelectorAll('*')].flatMap(({ shadowRoot }) => (shadowRoot ? framesIn(shadowRoot) : [])),
];

const isPaper = ({ contentDocument }: HTMLIFrameElement): boolean => contentDocument?.contentType === 'application/pdf';

/** Whether the frame runs in another process: same-site frames share one, unless they are isolated or show a PDF. */
function isStranger(frame: HTMLIFrameElement): boolean {
  if (frame.contentDocument) return isPaper(frame);
  if (frame.hasAttribute('sandbox') && !frame.sandbox.contains('allow-same-origin')) return true;
  const [own, other] = [location.hostname, URL.parse(frame.src, document.baseURI)?.hostname ?? ''];
  const isWithin = (name: string, site: string) => name.endsWith(`.${site.replace(/^www\./, '')}`);
  return own === other || !(isWithin(own, other) || isWithin(other, own)); // same address but not accessible: it has failed or navigated
}
