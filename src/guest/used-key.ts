/**
 * Pages close an enlarged picture, a menu or a dialog of their own with Escape, and many don't mark the key as used. What they change in the
 * document before the key's event ends tells us.
 */
const ROOTS: number[] = [Node.DOCUMENT_NODE, Node.DOCUMENT_FRAGMENT_NODE]; // shadow roots are fragments

export class KeyUse {
  #isUsed = false;
  readonly #observer = new MutationObserver((changes) => this.#see(changes));

  begin(event: Event): void {
    this.#isUsed = false;
    for (const place of event.composedPath() as Node[])
      if (ROOTS.includes(place.nodeType))
        this.#observer.observe(place, { subtree: true, childList: true, attributes: true, attributeOldValue: true });
    setTimeout(() => this.#observer.disconnect()); // the page may keep the rest of the event to itself
  }

  /** Whether the page has changed anything since `begin`. */
  end(): boolean {
    this.#see(this.#observer.takeRecords());
    return this.#isUsed;
  }

  #see(changes: MutationRecord[]): void {
    this.#isUsed ||= changes.some(
      ({ type, target, attributeName, oldValue }) =>
        type === 'childList' || (target as Element).getAttribute(attributeName!) !== oldValue,
    );
  }
}
