/** Apps show one customer, note, or task after another in the same field. What the page shows above the field tells them apart. */
import { type Place, textOf } from './written.ts';
import { textMark } from './fill.ts';

/** In characters. */
const ENOUGH = 100;
const MOST_NODES = 1000;
const NOT_SHOWN = 'script, style, template, noscript';

/** Stands for the text above a place, including what is in fields there. */
export function recordOf(place: Place): number {
  let text = '';
  let from: Node | null = place;
  for (let nodes = 0; from && text.length < ENOUGH; from = outside(from)) {
    const root = from.getRootNode();
    const walker = document.createTreeWalker(root, NodeFilter.SHOW_ELEMENT | NodeFilter.SHOW_TEXT);
    walker.currentNode = from;
    for (let node = walker.previousNode(); node && text.length < ENOUGH && nodes < MOST_NODES; nodes++) {
      text = shownIn(node) + text;
      node = walker.previousNode();
    }
  }
  return textMark(text.slice(-ENOUGH));
}

function shownIn(node: Node): string {
  if (node.nodeType === Node.TEXT_NODE)
    return node.parentElement?.matches(`${NOT_SHOWN}, textarea, option`) ? '' : node.nodeValue!.trim();
  return (node as Element).matches(
    'input:not([type=checkbox], [type=radio], [type=hidden], [type=password]), textarea, select',
  )
    ? textOf(node as Place)
    : '';
}

/** The element that contains the shadow root or frame of this node. */
function outside(node: Node): Element | null {
  const root = node.getRootNode() as ShadowRoot | Document;
  return 'host' in root ? root.host : (root.defaultView?.frameElement ?? null);
}
