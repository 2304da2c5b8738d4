/** Describes what is on a provider's page, for whoever has to repair the steps after the provider has changed it. */
import type { ClickDiagnostic, ElementSummary } from '../../shared/publish-steps.ts';
import { isVisible } from './selectors.ts';

const BUTTONS = 'button, a[role="button"], [role="button"], input[type="button"], input[type="submit"]';
const INPUTS = 'input:not([type="hidden"]), textarea, [contenteditable="true"]';
const FIELDS = `${[
  'input:not([type="hidden"], [type="button"], [type="submit"], [type="checkbox"], [type="radio"])',
  'textarea',
  'code',
  'pre',
  '[contenteditable="true"]',
  '[role="textbox"]',
].join()}, [data-testid*="token" i], [data-testid*="key" i], [class*="token" i], [class*="api" i]`;
const ALERTS =
  '[role="alert"], [role="status"], [class*="error" i], [class*="alert" i], [class*="warning" i], [data-testid*="error" i]';
const DIALOG = '[role="dialog"], [role="alertdialog"], dialog, [class*="modal" i], [class*="dialog" i]';

export const describePage = (triedSelectors: string[]): ClickDiagnostic => ({
  url: location.href,
  title: document.title,
  triedSelectors,
  clickable: shown(`${BUTTONS}, a.btn, a[class*="button" i]`, 40).map(summary),
  inputs: shown(INPUTS, 20).map(summary),
});

/**
 * Describes the page's fields, only for the log. One of them may contain the secret we are waiting for, so only text lengths are included.
 */
export const describeFields = (triedSelectors: string[]) => ({
  url: location.href,
  title: document.title,
  triedSelectors,
  candidates: shown(FIELDS, 40).map((element) => ({
    ...tagOf(element),
    text: textOf(element, 80).length,
    value: String((element as HTMLInputElement).value ?? '').slice(0, 80).length,
    ...attributes(element, ['testid', 'id', 'name', 'ariaLabel', 'role']),
    readonly: element.hasAttribute('readonly'),
    ...classOf(element, 100),
  })),
  buttons: shown(BUTTONS, 60).map((element) => ({
    ...tagOf(element),
    text: textOf(element, 80),
    ...attributes(element, ['testid', 'type', 'ariaLabel']),
    disabled: element.hasAttribute('disabled'),
  })),
  alerts: shown(ALERTS, 1000)
    .filter((element) => textOf(element, 1))
    .slice(0, 10)
    .map((element) => ({
      ...tagOf(element),
      text: textOf(element, 150).length,
      ...attributes(element, ['role']),
      ...classOf(element, 100),
    })),
  modal: dialogOfCopy(),
});

function dialogOfCopy(): { foundCopyBtn: true; html: number } | null {
  const button = [...document.querySelectorAll('button')].find((one) =>
    /copy and close|done|^copy$/i.test(one.textContent?.trim() ?? ''),
  );
  if (!button) return null;
  const dialog =
    button.closest(DIALOG) ?? button.parentElement?.parentElement?.parentElement ?? button.parentElement ?? button;
  return { foundCopyBtn: true, html: dialog.outerHTML.slice(0, 5000).length };
}

const shown = (selector: string, most: number): Element[] =>
  [...document.querySelectorAll(selector)].filter(isVisible).slice(0, most);

function summary(element: Element): ElementSummary {
  const text = textOf(element, 100);
  return {
    ...tagOf(element),
    ...(text && { text }),
    ...attributes(element, ['testid', 'id', 'name', 'ariaLabel', 'role', 'type', 'placeholder']),
    ...(element instanceof HTMLAnchorElement && element.href && { href: element.href }),
    ...classOf(element, 120),
  };
}

const NAMES = { testid: 'data-testid', ariaLabel: 'aria-label' } as Record<string, string>;
const attributes = (element: Element, names: (keyof ElementSummary)[]): Partial<ElementSummary> =>
  Object.fromEntries(
    names.flatMap((name) => {
      const value = element.getAttribute(NAMES[name] ?? name);
      return value ? [[name, value]] : [];
    }),
  );
const tagOf = ({ localName: tag }: Element) => ({ tag });
const classOf = (element: Element, most: number): { cls?: string } => {
  const cls = element.getAttribute('class')?.slice(0, most);
  return cls ? { cls } : {};
};
const textOf = (element: Element, most: number): string =>
  (element.textContent ?? '').trim().replace(/\s+/g, ' ').slice(0, most);
