/**
 * Protects formulas from the parser, which takes them for blocks and drops the hidden ones. Most sites write a formula twice: once to be
 * seen, and once for screen readers. Only the second version can be displayed in our page.
 */

const BLOCKS = 'p, li, dt, dd, td, th, h1, h2, h3, h4, h5, h6, article, section, main, body';

/** Replaces formulas with placeholders. Returns a function that restores them in the article made from the copy. */
export function setFormulasAside(copy: Document): (article: Element) => void {
  const formulas = [...copy.querySelectorAll('math')];
  formulas.forEach((formula, index) => {
    for (const source of formula.querySelectorAll('annotation, annotation-xml')) source.remove();
    const place = copy.createElement('var');
    place.dataset.formula = String(index);
    place.textContent = formula.textContent.trim() || '·';
    withDrawing(formula).replaceWith(place);
  });
  return (article) => {
    for (const place of article.querySelectorAll<HTMLElement>('[data-formula]'))
      place.replaceWith(formulas[Number(place.dataset.formula)]!);
  };
}

/** The largest box that holds only the formula and its rendering. */
function withDrawing(formula: Element): Element {
  let found = formula;
  for (let box = formula.parentElement; box && !box.matches(BLOCKS); box = box.parentElement) {
    const others = [...box.childNodes].filter((node) => !node.contains(formula) && node.textContent?.trim() !== '');
    const drawings = box.querySelectorAll(':scope > [aria-hidden=true]');
    if (others.some((node) => ![...drawings].includes(node as Element))) break;
    if (drawings.length > 0) found = box;
  }
  return found;
}
