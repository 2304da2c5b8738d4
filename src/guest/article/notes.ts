/** Footnotes. They are below the article, often outside the part that the parser takes, or under a name that it takes for a page footer. */

const NOTES = ['div', 'section', 'ol', 'ul', 'dl']
  .map((name) => `${name}:is([class*=note i], [id*=note i], [role=doc-endnotes])`)
  .join();
const NAMED = /(foot|end)-?notes?(?![a-z])/i;

/** Call after `markPlaces` and `numberParts`. Returns a function that restores notes that the article links to. */
export function setNotesAside(source: Document): (article: Element) => void {
  const notes = [...source.querySelectorAll(NOTES)]
    .filter((box) => NAMED.test(`${box.className} ${box.id}`) || box.role === 'doc-endnotes')
    .filter((box, _, all) => !all.some((other) => other !== box && other.contains(box)))
    .map((box) => box.cloneNode(true) as Element);
  return (article) => {
    const links = new Set([...article.querySelectorAll<HTMLElement>('a[data-to]')].map(({ dataset }) => dataset.to));
    for (const box of notes) {
      const parts = [...box.querySelectorAll('[data-part]')].map((part) => part.getAttribute('data-part'));
      const places = [...box.querySelectorAll('[data-places]')].flatMap((place) =>
        place.getAttribute('data-places')!.trim().split(' '),
      );
      const isThere = parts.some((part) => article.querySelector(`[data-part="${part}"]`));
      if (!isThere && places.some((link) => links.has(link))) article.append(box);
    }
  };
}
