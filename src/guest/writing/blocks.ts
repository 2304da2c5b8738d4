/**
 * Editors that have an element for each block, such as a paragraph, add one when the user presses Enter. After a reload, new blocks are
 * missing, and their text has to be added below the block that was above them.
 */
import { type Place, placeOf, textOf } from './written.ts';

const BLOCK = '[contenteditable]:read-write';
/** How many elements an editor puts around each block. */
const MOST_AROUND = 4;

/** Null unless there is nothing but blocks above: a reply belongs to no other text on its page. */
export function blockAbove(place: Place): Place | null {
  let box: Element | null = place;
  for (let depth = 0; box && depth < MOST_AROUND; depth++, box = box.parentElement) {
    let before = box.previousElementSibling;
    while (before && isBare(before)) before = before.previousElementSibling; // handles and menus
    if (before) return lastIn(before);
  }
  return null;
}

const blocksIn = (box: Element): Element[] => (box.matches(BLOCK) ? [box] : [...box.querySelectorAll(BLOCK)]);
const isBare = (box: Element): boolean => !box.textContent.trim() && blocksIn(box).length === 0;

function lastIn(box: Element): Place | null {
  const blocks = [...new Set(blocksIn(box).flatMap((block) => placeOf(block) ?? []))];
  return blocks.map(textOf).join('').trim() === box.textContent.trim() ? (blocks.at(-1) ?? null) : null;
}
