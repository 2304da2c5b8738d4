/** Copies of frames for printing. A copy runs no scripts and loads nothing, so it may contain whatever strangers have written. */

const POLICY = "default-src 'none'; img-src data:; style-src 'unsafe-inline' data:; font-src data:";
/** What the page's styles and its size depend on. */
const KEPT = ['id', 'class', 'style', 'width', 'height', 'align', 'frameborder', 'marginwidth', 'marginheight'];
/** A frame that is higher than this shows all of its document but for a margin. */
const MARGIN = 30;
/** The usual width of a printed page without its margins, in pixels. */
const PAPER = 718;

/** Adds a copy behind the frame, out of sight. Null if the page allows nobody to write markup. */
export function copyFrame(frame: HTMLElement, markup: string): HTMLIFrameElement | null {
  const copy = document.createElement('iframe');
  for (const name of KEPT) if (frame.hasAttribute(name)) copy.setAttribute(name, frame.getAttribute(name)!);
  copy.setAttribute('sandbox', 'allow-same-origin'); // the engine keeps it in this process, and runs none of its scripts
  copy.style.setProperty('display', 'none', 'important');
  frame.after(copy);
  try {
    const inner = copy.contentDocument!;
    inner.write(`<!doctype html><meta http-equiv="Content-Security-Policy" content="${POLICY}">${markup}`);
    inner.close();
    return copy;
  } catch {
    copy.remove();
    return null;
  }
}

/**
 * Puts the copy in place of the frame, which must be hidden. Returns a function that adapts its height once the page is as wide as the
 * paper, so that a document that was in sight as a whole stays so. The engine (156) has counted the paper's pages by then, and does not
 * draw what a frame still gains in height. So the copy starts with the height that it will probably need.
 */
export function showCopy(copy: HTMLIFrameElement, height: number): () => void {
  const { documentElement: root, body } = copy.contentDocument!;
  const setHeight = (inner: number) =>
    copy.style.setProperty('height', `${inner + copy.offsetHeight - copy.clientHeight}px`, 'important');
  copy.style.removeProperty('display');
  setHeight(height);
  if (root.scrollHeight > height + MARGIN) return () => {}; // it was scrolled
  for (const { style } of [root, body]) {
    style.setProperty('height', 'auto', 'important');
    style.setProperty('overflow', 'hidden', 'important');
  }
  const fit = () => setHeight(Math.max(height, root.getBoundingClientRect().height));
  const page = document.documentElement;
  const before = page.getAttribute('style');
  page.style.setProperty('width', `${Math.min(innerWidth, PAPER)}px`, 'important');
  fit();
  if (before === null) page.removeAttribute('style');
  else page.style.cssText = before;
  return fit;
}
