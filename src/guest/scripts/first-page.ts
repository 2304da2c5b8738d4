/** Creates the element for the first page of a window, before the window's own scripts have even arrived. */
import type { PageScripts } from '../../shared/page-scripts.ts';
import { type ControlledFrame, makeControlledFrame } from '../controlled-frame.ts';

declare global {
  /** The element and its events so far, to be taken over by the window's own scripts. */
  var vantleFirst: { url: string; token: string; element: ControlledFrame; unheard: Event[] } | undefined;
}

const EVENTS = [
  'loadabort',
  'loadredirect',
  'loadcommit',
  'audiostatechanged',
  'close',
  'permissionrequest',
  'dialog',
  'newwindow',
  'login-wanted',
];

const run: PageScripts['first-page'] = ({ url, src, token, partition }) => {
  // Creating the first element takes the engine as long as parsing the document, so both happen at the same time.
  const element = makeControlledFrame(partition, token);
  document.addEventListener(
    'readystatechange',
    () => {
      const unheard: Event[] = [];
      for (const name of EVENTS) {
        element.addEventListener(name, (event) => {
          if (!globalThis.vantleFirst) return;
          event.preventDefault(); // answered later
          unheard.push(event);
        });
      }
      const card = box('main', 'content-card', box('div', 'guests', box('div', 'guest-frame', element)));
      card.dataset.tabHost = 'webview';
      globalThis.vantleFirst = { url, token, element, unheard };
      element.style.position = 'absolute'; // for an inline element, the engine would look up fonts first
      document.body.prepend(card);
      element.src = src;
    },
    { once: true },
  );
};
export default run;

function box(tag: 'main' | 'div', className: string, child: HTMLElement): HTMLElement {
  const element = document.createElement(tag);
  element.className = className;
  element.append(child);
  return element;
}
