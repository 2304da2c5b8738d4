/** As a tree sees an element: one in a component below is that component. */
export function seenFrom(tree: Document | ShadowRoot, element: Element | null): Element | null {
  const root = element?.getRootNode();
  if (!element || root === tree) return element;
  return root instanceof ShadowRoot ? seenFrom(tree, root.host) : null;
}
