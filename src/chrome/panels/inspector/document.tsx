/*
 * Shows the inspected page's document as a tree that can be opened, with the styles of the chosen
 * element beside it. The set of open ids drives the reading: changing it, or a change of the
 * document, asks the page for the tree again, and rowsOf flattens the answer into the rows that
 * are drawn. Choosing a row asks for its element, which Styles shows. An element picked in the
 * page comes in through page.picked, opens the path to itself and is then chosen like a clicked
 * row.
 */
import { SquareMousePointer } from 'lucide-react';
import { type KeyboardEvent, useEffect, useRef, useState } from 'react';
import type { SeenElement, SeenNode } from '../../../shared/inspected.ts';
import { IconButton } from '../../ui/icon-button.tsx';
import { LongList } from '../../ui/long-list.tsx';
import { useSeenPage } from './seen-page.ts';

/**
 * The height of a row in pixels. LongList gets it, and scrolling to the chosen row multiplies by
 * it, so both must use the same number.
 */
const ROW = 20;
/** How deep the tree is read at first: down to the contents of the page's body. */
const DEPTH = 5;

/**
 * Here isOpen tells whether the children really follow as rows. It is false for a node whose id is
 * in the open set but whose children haven't been read yet.
 */
type Row = { node: SeenNode; depth: number; isOpen: boolean };

export function Document() {
  const page = useSeenPage();
  const [tree, setTree] = useState<SeenNode | string | null>(null);
  // Null until the first tree has arrived. This differs from an empty set, which means that the
  // user closed everything.
  const [open, setOpen] = useState<ReadonlySet<number> | null>(null);
  const [chosen, setChosen] = useState<number | null>(null);
  const [element, setElement] = useState<SeenElement | null>(null);
  const list = useRef<HTMLDivElement>(null);
  const { changes, picked } = page;

  // biome-ignore lint/correctness/useExhaustiveDependencies: each change of the document is a reason to read it again
  useEffect(() => {
    // Cleared by the cleanup when a newer request takes over or the view closes, so a late answer
    // can't replace a newer tree.
    let isWanted = true;
    page.ask<SeenNode>('dom.capture', { maxDepth: DEPTH, open: [...(open ?? [])] }).then(
      (root) => {
        if (!isWanted) return;
        setTree(root);
        // Only the first answer chooses what is open; later ones keep the user's choice. Setting
        // it runs this effect once more, now with these ids in the request.
        if (!open) setOpen(new Set(firstOpen(root)));
      },
      (error: Error) => isWanted && setTree(error.message),
    );
    return () => {
      isWanted = false;
    };
  }, [page, open, changes]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: its styles may have changed with the document
  useEffect(() => {
    if (chosen === null) return;
    let isWanted = true;
    page.ask<SeenElement>('element', { nodeId: chosen }).then(
      (seen) => isWanted && setElement(seen),
      () => isWanted && setElement(null), // the element is no longer there
    );
    return () => {
      isWanted = false;
    };
  }, [page, chosen, changes]);

  useEffect(() => {
    if (picked === null) return;
    // Cleared on the shared page object before asking, so the same pick isn't handled again when
    // this view is drawn or opened later.
    page.picked = null;
    page.ask<SeenElement>('element', { nodeId: picked }).then(
      ({ path }) => {
        // Without the path, the picked node could lie inside a closed one and have no row. Its row
        // may appear only after the next read of the tree; at then goes from -1 to its index,
        // which starts the scrolling below.
        setOpen((before) => new Set([...(before ?? []), ...path]));
        setChosen(picked);
      },
      () => {}, // the element left the page immediately
    );
  }, [page, picked]);

  const mark = (nodeId: number | null) => void page.ask('dom.highlight', { nodeId }).catch(() => {}); // the page went away
  // Removes the highlight when the view closes or shows another page, as no pointer event would do
  // it then.
  useEffect(() => () => void page.ask('dom.highlight', { nodeId: null }).catch(() => {}), [page]);

  const rows = tree && typeof tree === 'object' ? [...rowsOf(tree, open ?? new Set(firstOpen(tree)))] : [];
  // Is -1 when nothing is chosen or the chosen node lies inside a closed one.
  const at = rows.findIndex(({ node }) => node.id === chosen);
  // biome-ignore lint/correctness/useExhaustiveDependencies: once for each choice, when its row is there
  useEffect(() => {
    const box = list.current;
    if (!box || at < 0) return;
    const top = at * ROW;
    // Scrolls only if the row isn't fully in view, and then puts it near the middle. In a box 200
    // high at scrollTop 0, row 15 has its top at 300 and moves the box to 200, while row 5 at 100
    // leaves it alone.
    if (top < box.scrollTop || top + ROW > box.scrollTop + box.clientHeight) box.scrollTop = top - box.clientHeight / 2;
  }, [chosen, at >= 0]);

  const turn = ({ node, isOpen }: Row) => {
    // A copy, since React and the reading effect notice only a new set. Closing a node therefore
    // reads the tree again, just as opening does.
    const next = new Set(open);
    if (isOpen) next.delete(node.id);
    else next.add(node.id);
    setOpen(next);
  };
  const hear = (event: KeyboardEvent) => {
    const row = rows[at];
    // Undefined for other keys, which then go on to the tests for left and right.
    const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
    // The index is held within the rows, so the ends don't wrap around. With nothing chosen at is
    // -1, and both arrows choose the first row. Without rows the choice becomes null.
    if (step) setChosen(rows[Math.max(0, Math.min(at + step, rows.length - 1))]?.node.id ?? null);
    else if (row && event.key === 'ArrowRight' && !row.isOpen && opens(row.node)) turn(row);
    else if (row && event.key === 'ArrowLeft' && row.isOpen) turn(row);
    else return;
    // Reached only for a key that did something. It keeps the box from scrolling by itself, while
    // other keys keep their usual effect.
    event.preventDefault();
  };
  return (
    <div className="inspect-view" data-id="inspect-document">
      <div className="panel-tools">
        <IconButton
          label="Pick an element in the page"
          pressed={page.isPicking}
          onClick={() => page.pick(!page.isPicking)}
        >
          <SquareMousePointer />
        </IconButton>
        <span>{page.isPicking ? 'Click an element in the page.' : 'Point to a line to highlight it in the page.'}</span>
      </div>
      <div className="inspect-split">
        <div
          ref={list}
          className="inspect-tree scrolls"
          role="tree"
          aria-label="Document"
          // biome-ignore lint/a11y/noNoninteractiveTabindex: the tree takes the arrow keys
          tabIndex={0}
          onKeyDown={hear}
          onPointerLeave={() => mark(null)}
        >
          {typeof tree === 'string' ? <p className="panel-empty">{tree}</p> : null}
          <LongList items={rows} height={ROW}>
            {(row) => (
              // biome-ignore lint/a11y/useKeyWithClickEvents: the tree hears the keys
              // biome-ignore lint/a11y/useFocusableInteractive: the tree has the focus
              <div
                className="inspect-node"
                role="treeitem"
                aria-level={row.depth + 1}
                aria-selected={row.node.id === chosen}
                aria-expanded={opens(row.node) ? row.isOpen : undefined}
                style={{ paddingLeft: 8 + row.depth * 12 }}
                onPointerEnter={() => mark(row.node.id)}
                onClick={() => setChosen(row.node.id)}
                onDoubleClick={() => turn(row)}
              >
                {opens(row.node) ? (
                  <button
                    type="button"
                    tabIndex={-1}
                    aria-label={row.isOpen ? 'Close' : 'Open'}
                    onClick={(event) => {
                      // Otherwise the click would reach the row too and choose the node as well as
                      // turning it.
                      event.stopPropagation();
                      turn(row);
                    }}
                  >
                    {row.isOpen ? '▾' : '▸'}
                  </button>
                ) : (
                  <i />
                )}
                <NodeText node={row.node} />
              </div>
            )}
          </LongList>
        </div>
        {element && chosen !== null ? <Styles element={element} /> : null}
      </div>
    </div>
  );
}

/** The text of an element that contains nothing else. Both are shown on one line. */
const wordsOf = ({ count, children }: SeenNode): string | null =>
  count === 1 && children?.length === 1 && children[0]!.kind === 'text' && children[0]!.text.length < 200
    ? children[0]!.text.trim()
    : null;
/**
 * Relies on count and not on children, as a node at the depth limit can have a count without its
 * children. It then still gets an arrow, and opening it reads them. An element with one short text
 * has no arrow, because its text is on its own line.
 */
const opens = (node: SeenNode): boolean => node.count > 0 && wordsOf(node) === null;

/**
 * Draws a node on one line. An attribute with an empty value shows just its name. Kinds without a
 * case of their own, such as a document nested in the page, are shown as #document.
 */
function NodeText({ node }: { node: SeenNode }) {
  const { kind, name, text, attributes } = node;
  if (kind === 'text') return <span className="cut">“{text.trim()}”</span>;
  if (kind === 'comment') return <span className="cut node-quiet">{`<!-- ${text.trim()} -->`}</span>;
  if (kind !== 'element')
    return (
      <span className="cut node-quiet">
        {{ doctype: `<!doctype ${name}>`, shadow: '#shadow-root' }[kind as string] ?? '#document'}
      </span>
    );
  return (
    <span className="cut">
      {'<'}
      <b>{name}</b>
      {attributes.map(([attribute, value]) => (
        <span key={attribute}>
          {' '}
          <em>{attribute}</em>
          {value ? `="${value}"` : ''}
        </span>
      ))}
      {'>'}
      {wordsOf(node)}
    </span>
  );
}

/**
 * Shows the size, the rules and the computed values of one element. A width of 0 is shown as
 * taking no room, whatever the height. The source of a rule is cut down to what follows its last
 * slash, with the full one in the tip.
 */
function Styles({ element: { name, rect, rules, computed } }: { element: SeenElement }) {
  return (
    <div className="inspect-detail scrolls" data-id="inspect-styles">
      <p>
        <b>{name}</b> {rect.w > 0 ? `${Math.round(rect.w)} × ${Math.round(rect.h)}` : 'takes no room'}
      </p>
      {rules.map(({ selector, source, from, declarations }, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: rules have no name of their own
        <section key={index} className="inspect-rule">
          <small data-tip={source}>
            {from ? `${from} · ` : ''}
            {source.replace(/https?:\/\/.*\//, '')}
          </small>
          <p className="cut" data-tip={selector}>
            {selector}
          </p>
          {declarations.map((one) => (
            <p key={one.name + one.value} className={one.isOverridden ? 'overridden' : ''}>
              <em>{one.name}</em>: {one.value}
              {one.important ? ' !important' : ''}
            </p>
          ))}
        </section>
      ))}
      <details>
        <summary>Computed</summary>
        {computed.map(([property, value]) => (
          <p key={property}>
            <em>{property}</em>: {value}
          </p>
        ))}
      </details>
    </div>
  );
}

/** The nodes that are expanded at first: the document, its root, and the root's children. */
const firstOpen = (root: SeenNode): number[] => {
  // Looks for the first element, because a doctype or comment can come before it. Of its children
  // only the body is opened, so the head stays closed. Parts that don't exist are left out of the
  // result.
  const html = root.children?.find(({ kind }) => kind === 'element');
  const body = html?.children?.find(({ name }) => name === 'body');
  return [root, html, body].flatMap((node) => (node ? [node.id] : []));
};

/**
 * Walks the tree depth first, so a node comes right before its children, as the rows must. With
 * everything open, html has depth 0, body 1 and a paragraph in it 2.
 */
function* rowsOf(node: SeenNode, open: ReadonlySet<number>, depth = 0): Generator<Row> {
  const isOpen = open.has(node.id) && node.children !== undefined && wordsOf(node) === null;
  // The outermost document gets no row, and its children are walked even if its id isn't in the
  // open set. They start at depth 0, so the tree isn't indented by a row that nobody sees.
  const isRoot = node.kind === 'document' && depth === 0;
  if (!isRoot) yield { node, depth, isOpen };
  if (isOpen || isRoot) for (const child of node.children ?? []) yield* rowsOf(child, open, isRoot ? 0 : depth + 1);
}
