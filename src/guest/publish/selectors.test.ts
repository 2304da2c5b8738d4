// @vitest-environment happy-dom
import { expect, test } from 'vitest';
import { findBySelector } from './selectors.ts';

const PAGE = `
  <button id="hidden" hidden class="next">Next</button><button id="next" class="next">Next   step</button>
  <a id="docs">Documentation</a>
  <table>
    <tr><td>Production</td><td><button id="p" aria-label="Delete">x</button></td></tr>
    <tr><td>Staging</td><td><button id="s" aria-label="Delete">x</button></td></tr>
  </table>
  <div><div><div><span>Key one</span></div><div><button id="one">Copy</button></div></div>
       <div><div><span>Key two</span></div><div><button id="two">Copy</button></div></div></div>
  <div><div><span>lonely</span></div><div><span>lonely</span><i></i></div><button id="far">Far</button></div>`;

test.each([
  ['.next:not([hidden])', 'next'],
  ['.next', null], // only the first match counts, and it is hidden
  ['button:has-text("NEXT")', 'next'],
  [":contains('documentation')", 'docs'],
  ['tr:has-text("staging") button[aria-label="Delete"]', 's'],
  [':has-text("Key two") button:has-text("copy")', 'two'],
  ['span:has-text("Key one") button', 'one'],
  ['span:has-text("lonely") button', null], // whose is it?
  ['tr:has-text("nowhere") button', null],
])('%s finds %s', (selector, id) => {
  document.body.innerHTML = PAGE;
  expect(findBySelector(selector, document, (element) => !element.hasAttribute('hidden'))?.id ?? null).toBe(id);
});
