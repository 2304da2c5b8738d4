/**
 * Carries out one step in a provider's page. It runs in a world of ours, where the page can't replace the functions that are called
 * here.
 */
import type { PageScripts } from '../../shared/page-scripts.ts';
import type { FoundPlace } from '../../shared/publish-steps.ts';
import { describeFields, describePage } from '../publish/describe.ts';
import { findBySelector, isVisible } from '../publish/selectors.ts';

const run: PageScripts['provider-page'] = (order) => {
  switch (order.do) {
    case 'click':
      return firstThat(order.selectors, (selector) => {
        const element = findBySelector(selector) as HTMLElement | null;
        element?.click();
        return element !== null;
      });
    case 'type':
      return firstThat(order.selectors, (selector) => {
        if (/:contains|:has-text/.test(selector)) return false;
        const element = document.querySelector<HTMLElement>(selector);
        return element !== null && isVisible(element) && typeInto(element, order.value);
      });
    case 'read':
      return read(order.selectors);
    case 'find':
      return find(order.selector);
    case 'describe':
      return describePage(order.selectors);
    case 'fields':
      return describeFields(order.selectors);
  }
};
export default run;

/**
 * The first selector for which `does` returns true, or "". Selectors that throw are skipped: they are invalid, or their element does not
 * support it.
 */
function firstThat(selectors: string[], does: (selector: string) => boolean): string {
  for (const selector of selectors) {
    try {
      if (does(selector)) return selector;
    } catch {
      /* the next selector may do */
    }
  }
  return '';
}

function typeInto(element: HTMLElement, value: string): boolean {
  element.focus();
  const tell = (type: string) => element.dispatchEvent(new Event(type, { bubbles: true }));
  if (element instanceof HTMLInputElement || element instanceof HTMLTextAreaElement) {
    // The page's own world may intercept the property; our world has the engine's setter, so the page sees a value that it did not set.
    element.value = value;
    tell('input');
    tell('change');
    return true;
  }
  if (element.getAttribute('contenteditable') !== 'true') return false;
  element.textContent = value;
  tell('input');
  return true;
}

function read(selectors: string[]): string {
  for (const selector of selectors) {
    try {
      const element = document.querySelector(selector);
      const value = (element as HTMLInputElement | null)?.value;
      const text = typeof value === 'string' && value ? value : element?.textContent?.trim();
      if (text) return text;
    } catch {
      /* the next selector may do */
    }
  }
  return '';
}

function find(selector: string): FoundPlace | null {
  const element = document.querySelector(selector);
  if (!element) return null;
  element.scrollIntoView({ block: 'center', inline: 'center', behavior: 'instant' });
  const { x, y, width, height } = element.getBoundingClientRect();
  return { x: Math.round(x + width / 2), y: Math.round(y + height / 2), width, height };
}
