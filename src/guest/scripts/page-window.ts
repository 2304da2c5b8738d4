/**
 * Shows a web page below a small window's title row. In the page's own world, the only one that sees what the element's events
 * carry; `page-window-wishes` talks to the main process.
 */
import type { GuestRequest, ServerLogin } from '../../shared/guest-wire.ts';
import type { EmbeddedPage, LoginWanted, PageScripts } from '../../shared/page-scripts.ts';
import { makeControlledFrame, type NewWindowEvent } from '../controlled-frame.ts';

/** `name`: the element that the order is for. */
type Order = { name: string } & (
  | { command: 'popup'; value: { wish: number; token: string; url: string; joined: boolean } }
  | { command: 'refuse'; value: number }
  | { command: 'login'; value: { id: number; login: ServerLogin | null } }
  | { command: 'keyboard' }
);

const run: PageScripts['page-window'] = ({ token, src, partition }: EmbeddedPage) => {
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
