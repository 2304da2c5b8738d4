/** What apps do in pages that nobody sees. */
import type { PageLink, PageScripts, UnseenOrder } from '../../shared/page-scripts.ts';

const MOST_LINK_SIGNS = 200;
/** Elements that start a new line in the text that apps read. */
const BLOCKS = 'p, h1, h2, h3, h4, h5, h6, li, tr, br, pre, blockquote, figure, figcaption, dt, dd, hr';

const run: PageScripts['unseen-page'] = (order) => {
  switch (order.do) {
    case 'read':
      return order.as === 'html' ? document.documentElement.outerHTML : (document.body?.innerText ?? '');
    case 'plain':
      return plain(order.markup);
    case 'links':
      return [...document.querySelectorAll<HTMLAnchorElement>('a[href]')]
        .map(({ href, textContent }): PageLink => ({ href, text: textContent.trim().slice(0, MOST_LINK_SIGNS) }))
        .filter(({ href }) => /^https?:/.test(href));
    case 'has':
      return document.querySelector(order.selector) !== null;
    case 'click': {
      const element = document.querySelector<HTMLElement>(order.selector);
      element?.click();
      return element !== null;
    }
    case 'type':
      return type(order);
  }
};
export default run;

function plain(markup: string): string {
  const { body } = new DOMParser().parseFromString(markup, 'text/html');
  for (const block of body.querySelectorAll(BLOCKS)) block.after('\n');
  return body.textContent.replace(/[^\S\n]*\n\s*/g, '\n').trim();
}

/** Runs in our own world, so a page that intercepts its own setter believes that the user is typing. */
function type({ selector, text, clear, submit }: Extract<UnseenOrder, { do: 'type' }>): boolean {
  const element = document.querySelector<HTMLElement>(selector);
  if (!element) return false;
  element.focus();
  if (element instanceof HTMLInputElement || element instanceof HTMLTextAreaElement) {
    element.value = (clear ? '' : element.value) + text;
  } else if (element.isContentEditable) {
    element.textContent = (clear ? '' : element.textContent) + text;
  }
  element.dispatchEvent(new InputEvent('input', { bubbles: true, data: text, inputType: 'insertText' }));
  element.dispatchEvent(new Event('change', { bubbles: true }));
  if (!submit) return true;
  const form = element.closest('form') ?? (element as HTMLInputElement).form;
  if (form) form.requestSubmit();
  else element.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', bubbles: true }));
  return true;
}
