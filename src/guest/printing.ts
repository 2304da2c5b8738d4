/**
 * Leaves frames of other processes out of what is printed; their space stays empty. Inside an embedded page, the engine (156) waits for
 * them forever, and its dialog shows no page at all.
 */
export function printWithoutStrangers(): void {
  const hidden = new Map<HTMLIFrameElement, string>();
  addEventListener('beforeprint', () => {
    for (const frame of framesIn(document)) {
      if (hidden.has(frame) || !isStranger(frame)) continue;
      hidden.set(frame, frame.style.visibility);
      frame.style.setProperty('visibility', 'hidden', 'important');
    }
  });
  addEventListener('afterprint', () => {
    for (const [frame, visibility] of hidden) frame.style.visibility = visibility;
    hidden.clear();
  });
}

const framesIn = (root: Document | ShadowRoot): HTMLIFrameElement[] => [
  ...root.querySelectorAll('iframe'),
  ...[...root.querySelectorAll('*')].flatMap(({ shadowRoot }) => (shadowRoot ? framesIn(shadowRoot) : [])),
];

/** Whether the frame runs in another process: same-site frames share one, unless they are isolated or show a PDF. */
function isStranger(frame: HTMLIFrameElement): boolean {
  if (frame.contentDocument) return frame.contentDocument.contentType === 'application/pdf';
  if (frame.hasAttribute('sandbox') && !frame.sandbox.contains('allow-same-origin')) return true;
  const [own, other] = [location.hostname, URL.parse(frame.src, document.baseURI)?.hostname ?? ''];
  const isWithin = (name: string, site: string) => name.endsWith(`.${site.replace(/^www\./, '')}`);
  return own === other || !(isWithin(own, other) || isWithin(other, own)); // same address but not accessible: it has failed or navigated
}
