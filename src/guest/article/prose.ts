/** Text in elements that a site has invented. The parser would judge them as boxes, and drop them because of a link or a name. */

/** Shorter text is not a paragraph. */
const LEAST = 40;
const BLOCKS =
  'p, ul, ol, dl, pre, table, blockquote, figure, form, section, article, h1, h2, h3, h4, h5, h6, img, video';
const LINKS = 'a, button, nav';

/** Turns boxes of text into paragraphs: some manuals have no others. */
export function makeParagraphs(source: Document): void {
  for (const box of source.querySelectorAll('div')) {
    const own = [...box.childNodes].reduce(
      (length, node) => length + (node instanceof Text ? node.data.trim().length : 0),
      0,
    );
    if (own < LEAST || box.querySelector(BLOCKS)) continue;
    for (const part of box.querySelectorAll('div')) rename(part, 'span');
    rename(box, 'p');
  }
}

function rename(element: Element, name: string): void {
  const renamed = element.ownerDocument.createElement(name);
  for (const { name: attribute, value } of element.attributes) renamed.setAttribute(attribute, value);
  renamed.append(...element.childNodes);
  element.replaceWith(renamed);
}

/** Prose among paragraphs is part of the text, whatever its box is called. A real sidebar sits in boxes of its own. */
export function keepBoxes(source: Document): void {
  for (const box of source.querySelectorAll('div:is([class*=sidebar i], [id*=sidebar i])')) {
    const isInText = [...(box.parentElement?.children ?? [])].some((other) => other !== box && isParagraph(other));
    const prose = proseOf(box);
    if (!isInText || prose < LEAST || prose < box.textContent.length / 2) continue;
    box.removeAttribute('class');
    box.removeAttribute('id');
  }
}

const isParagraph = (element: Element): boolean =>
  !element.querySelector('div, section, p') && proseOf(element) >= LEAST;

const proseOf = (element: Element): number =>
  [...element.querySelectorAll(LINKS)].reduce(
    (length, link) => length - link.textContent.length,
    element.textContent.trim().length,
  );
