/**
 * Shows a web page below a small window's title row. In the page's own world, the only one that sees what the element's events
 * carry; `page-window-wishes` talks to the main process.
 */
import type { GuestRequest, ServerLogin } from '../../shared/guest-wire.ts';
import type { EmbeddedPage, LoginWanted, PageScripts } from '../../shared/page-scripts.ts';
import { leavesNoPage } from '../../shared/load-failure.ts';
import { type ControlledFrame, makeControlledFrame, type NewWindowEvent } from '../controlled-frame.ts';

/** `name`: the element that the order is for. */
type Order = { name: string } & (
  | { command: 'popup'; value: { wish: number; token: string; url: string; joined: boolean } }
  | { command: 'refuse'; value: number }
  | { command: 'login'; value: { id: number; login: ServerLogin | null } }
  | { command: 'keyboard' }
);

const run: PageScripts['page-window'] = ({ token, src, partition }: EmbeddedPage) => {
  history.replaceState(null, '', '#window'); // so that screen readers leave letters to the page, as in `src/chrome/main.ts`
  const wishes = new Map<number, NewWindowEvent['window']>();
  const logins = new Map<number, LoginWanted['answer']>();
  const elements = new Map<string, HTMLElement>(); // the engine removes the name
  let lastWish = 0;
  const tell = (message: GuestRequest) =>
    document.dispatchEvent(new CustomEvent('wish', { detail: JSON.stringify(message) }));
  const add = (name: string) => {
    const element = makeControlledFrame(partition, name);
    element.addEventListener('newwindow', (event) => {
      event.preventDefault();
      const { window, targetUrl, windowOpenDisposition, initialWidth, initialHeight } = event as NewWindowEvent;
      wishes.set(++lastWish, window);
      const wish = { url: targetUrl, disposition: windowOpenDisposition, width: initialWidth, height: initialHeight };
      tell(['new-window', name, lastWish, wish]);
    });
    element.addEventListener('login-wanted', (event) => {
      event.preventDefault();
      const { wanted, answer } = (event as CustomEvent<LoginWanted>).detail;
      logins.set(++lastWish, answer);
      tell(['login', name, lastWish, wanted]);
    });
    showFailures(element);
    element.addEventListener('close', () => element.remove());
    elements.set(name, element);
    document.querySelector('main')!.append(element);
    return element;
  };
  // Identity providers open a popup, which covers the page that opened it until it closes itself.
  document.addEventListener('order', (event) => {
    const order = JSON.parse((event as CustomEvent<string>).detail) as Order;
    if (order.command === 'keyboard') {
      document.querySelector('main')!.className = 'drawn'; // only a page that has been drawn can be focused
      elements.get(order.name)?.focus();
    }
    if (order.command === 'refuse') wishes.get(order.value)?.discard();
    if (order.command === 'login') logins.get(order.value.id)?.(order.value.login);
    if (order.command !== 'popup') return;
    const { wish, token, url, joined } = order.value;
    const window = wishes.get(wish);
    const popup = add(token);
    popup.addEventListener('loadstop', () => popup.focus(), { once: true }); // so that the user can type right away
    if (joined) return window?.attach(popup);
    window?.discard();
    popup.src = url;
  });
  document.addEventListener('DOMContentLoaded', () => {
    add(token).src = src;
  });
};
export default run;

type LoadEvent = Event & { url: string; code: number; isTopLevel: boolean };

/** Covers the engine's error page with a note of ours. */
function showFailures(element: ControlledFrame): void {
  let hasFailed = false;
  let note: HTMLElement | null = null;
  const on = (name: string, hear: (event: LoadEvent) => void) =>
    element.addEventListener(name, (event) => (event as LoadEvent).isTopLevel && hear(event as LoadEvent));
  element.addEventListener('close', () => note?.remove());
  on('loadstart', () => {
    hasFailed = false;
  });
  on('loadabort', ({ url, code }) => {
    if (!leavesNoPage({ code, mainFrame: true })) return;
    hasFailed = true;
    note?.remove();
    note = document.createElement('section');
    const words = document.createElement('p');
    words.textContent = `${URL.parse(url)?.host || 'This page'} could not be reached. Check your connection and retry.`;
    const retry = document.createElement('button');
    retry.className = 'button primary';
    retry.textContent = 'Retry';
    retry.onclick = () => {
      element.src = url;
    };
    note.role = 'alert';
    note.append(words, retry);
    element.after(note);
    retry.focus();
  });
  on('loadcommit', () => {
    if (hasFailed || !note) return; // the error page arrives, too
    note.remove();
    note = null;
    element.addEventListener('loadstop', () => element.focus(), { once: true });
  });
}
