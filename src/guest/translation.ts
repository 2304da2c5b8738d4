/** Puts a page into another language, text by text, and back again. Whatever the page itself does with its texts takes precedence. */

export type Limits = { nodes: number; characters: number };
type Translate = (text: string) => Promise<string>;
/**
 * The translated text is kept beside the original so that `undo` can tell whether the page has
 * changed it since.
 */
type Written =
  | { node: Text; original: string; translated: string }
  | { element: Element; name: string; original: string; translated: string };

const BLOCKED = new Set('SCRIPT STYLE NOSCRIPT CODE PRE SVG MATH IFRAME FRAME CANVAS'.split(' '));
/** Text in fields stays as it is; labels and placeholders are translated. */
const FIELDS = new Set(['TEXTAREA', 'INPUT', 'SELECT', 'OPTION']);
const ATTRIBUTES = ['placeholder', 'title', 'aria-label'];
const PRIVATE_FIELDS = new Set(['password', 'hidden', 'file', 'url', 'email']);
const ADDRESS = /^(?:[a-z][a-z\d+.-]*:|\/|#)|https?:\/\/|www\./i;
const MOST_ROOTS = 64;
const MOST_LOOKED_AT = 2000;
const DISCOVERY_MS = 500;

export class Translation {
  count = 0;
  characters = 0;
  readonly #document: Document;
  readonly #translate: Translate;
  readonly #limits: Limits;
  readonly #written: Written[] = [];
  /**
   * Text nodes that were sent for translation once. A node that the page moves elsewhere is
   * reported as added again, and is skipped because of this.
   */
  readonly #taken = new WeakSet<Text>();
  readonly #roots = new Set<ShadowRoot>();
  #observer: MutationObserver | null = null;
  /**
   * Attaching a shadow root causes no mutation record, so a timer has to look for new ones.
   */
  #discovery: ReturnType<typeof setInterval> | undefined;
  /** Changes are processed one at a time. */
  #queue: Promise<void> = Promise.resolve();
  #isOver = false;

  constructor(page: Document, limits: Limits, translate: Translate) {
    this.#document = page;
    this.#limits = limits;
    this.#translate = translate;
  }

  /** Resolves when the current texts have been processed. Texts that appear later follow. */
  async run(): Promise<void> {
    const { body } = this.#document;
    // Watching starts before the walk, and what changes during it waits in the queue until the
    // walk is done.
    this.#observer = new MutationObserver((changes) => this.#then(() => this.#follow(changes)));
    this.#observe(body);
    const walk = this.#walk(body);
    // The queue goes on after a failed walk, while the caller of `run` still gets the error.
    this.#queue = walk.catch(() => {});
    await walk;
    if (this.#isOver) return;
    if (this.count === 0) return this.#observer.disconnect();
    this.#discovery = setInterval(() => this.#then(() => this.#discover()), DISCOVERY_MS);
  }

  /** Restores the original texts and returns how many. Texts that the page has changed since stay as they are. */
  undo(): number {
    // Set first, since a translation may still be under way: `#say` drops its answer once this is
    // true.
    this.#isOver = true;
    this.#observer?.disconnect();
    clearInterval(this.#discovery);
    let restored = 0;
    for (const one of this.#written) {
      if ('node' in one) {
        if (!one.node.isConnected || one.node.data !== one.translated) continue;
        one.node.data = one.original;
      } else {
        if (!one.element.isConnected || one.element.getAttribute(one.name) !== one.translated) continue;
        one.element.setAttribute(one.name, one.original);
      }
      restored++;
    }
    return restored;
  }

  /**
   * Also true after `undo`, which stops walks and queued work alike.
   */
  get #isFull(): boolean {
    return this.#isOver || this.count >= this.#limits.nodes || this.characters >= this.#limits.characters;
  }

  /**
   * The limits are checked when the work's turn comes, not when it is queued. A failure doesn't
   * hold up what follows.
   */
  #then(work: () => Promise<void>): void {
    this.#queue = this.#queue.then(() => (this.#isFull ? undefined : work())).catch(() => {});
  }

  /**
   * Called for each shadow root too, as observing the body doesn't reach into them. Changes to a
   * text's own data aren't observed, so writing a translation into a node causes no record.
   */
  #observe(root: Node): void {
    this.#observer?.observe(root, {
      childList: true,
      subtree: true,
      attributes: true,
      attributeFilter: ATTRIBUTES,
    });
  }

  async #follow(changes: MutationRecord[]): Promise<void> {
    for (const { type, target, attributeName, addedNodes } of changes) {
      if (type === 'attributes') await this.#attribute(target as Element, attributeName!);
      else for (const node of addedNodes) await this.#visit(node);
    }
  }

  async #discover(): Promise<void> {
    // Counts across the body and all known roots together: the pass ends at element 2001.
    let looked = 0;
    for (const root of [this.#document.body, ...this.#roots]) {
      for (const element of root.querySelectorAll('*')) {
        if (++looked > MOST_LOOKED_AT) return;
        await this.#shadow(element);
      }
    }
  }

  async #visit(node: Node): Promise<void> {
    if (node.nodeType === Node.TEXT_NODE) await this.#text(node as Text);
    else if (node.nodeType === Node.ELEMENT_NODE) await this.#walk(node as Element);
  }

  async #walk(element: Element): Promise<void> {
    if (this.#isFull || isExcluded(element)) return;
    for (const name of ATTRIBUTES) if (element.hasAttribute(name)) await this.#attribute(element, name);
    // The children are copied because the page can change the live list during each wait.
    if (!FIELDS.has(element.tagName)) for (const child of [...element.childNodes]) await this.#visit(child);
    await this.#shadow(element);
  }

  async #shadow({ shadowRoot }: Element): Promise<void> {
    if (!shadowRoot || this.#roots.has(shadowRoot) || this.#roots.size >= MOST_ROOTS) return;
    this.#roots.add(shadowRoot);
    this.#observe(shadowRoot);
    for (const child of [...shadowRoot.childNodes]) await this.#visit(child);
  }

  async #text(node: Text): Promise<void> {
    // A text directly inside a shadow root has no parent element, so its host is checked instead.
    const parent = node.parentElement ?? (node.getRootNode() as ShadowRoot).host;
    if (this.#taken.has(node) || !parent || FIELDS.has(parent.tagName) || isExcluded(parent)) return;
    const original = node.data;
    // The node is marked only when its text is really sent. One that is blank or over the limit
    // can be tried again.
    const translated = await this.#say(original, () => this.#taken.add(node));
    // The page may have written something else during the wait, and that stays.
    if (translated === null || node.data !== original) return;
    node.data = translated;
    this.#written.push({ node, original, translated });
  }

  async #attribute(element: Element, name: string): Promise<void> {
    const original = element.getAttribute(name);
    // Writing an attribute triggers the observer, which leads back here. Without this check, the
    // translation would itself be translated.
    const isOurs = this.#written.some(
      (one) => 'element' in one && one.element === element && one.name === name && one.translated === original,
    );
    if (!original || isOurs || isExcluded(element) || !isShown(element, name)) return;
    const translated = await this.#say(original);
    if (translated === null || element.getAttribute(name) !== original) return;
    element.setAttribute(name, translated);
    this.#written.push({ element, name, original, translated });
  }

  /** The translation with its surrounding whitespace, or null if the text stays as it is. */
  async #say(original: string, taken = () => {}): Promise<string | null> {
    const text = original.trim();
    // With a limit of 1000 and 990 used, a text of 11 characters is skipped, but one of 10 still
    // fits.
    if (!text || ADDRESS.test(text) || this.#isFull || this.characters + text.length > this.#limits.characters)
      return null;
    taken();
    const answer = await this.#translate(text).catch(() => '');
    if (this.#isOver || !answer || answer === text) return null;
    this.count++;
    this.characters += text.length;
    // A function, because `replace` would expand patterns such as "$&" in a plain string. Only the
    // trimmed part changes: "  Yes " becomes "  Ja ".
    return original.replace(text, () => answer);
  }
}

/** Code, graphics, and text that the user is editing. */
function isExcluded(element: Element): boolean {
  // Goes up through shadow hosts as well, so a block outside a component also applies inside it.
  for (let at: Element | null = element; at; at = at.parentElement ?? hostOf(at)) {
    // An empty `contenteditable` means true; "no" stands for a missing one and doesn't match. Tag
    // names in SVG are lowercase, hence the conversion.
    if (BLOCKED.has(at.tagName.toUpperCase()) || /^(?:true)?$/i.test(at.getAttribute('contenteditable') ?? 'no'))
      return true;
  }
  return false;
}

const hostOf = (element: Element): Element | null => {
  const root = element.getRootNode();
  return root instanceof ShadowRoot ? root.host : null;
};

function isShown(element: Element, attribute: string): boolean {
  // An input without a type is a text field; null means that the element is no input.
  const type = element.tagName === 'INPUT' ? (element.getAttribute('type') ?? 'text').toLowerCase() : null;
  if (type !== null && PRIVATE_FIELDS.has(type)) return false;
  return attribute !== 'placeholder' || element.tagName === 'TEXTAREA' || type === 'text' || type === 'search';
}
