/** An element as seen from a given tree: for an element inside a component, that is the component. */
export function seenFrom(tree: Document | ShadowRoot, element: Element | null): Element | null {
  const root = element?.getRootNode();
  if (!element || root === tree) return element;
  return root instanceof ShadowRoot ? seenFrom(tree, root.host) : null;
}
