/**
 * Shows a web page below a small window's title row. In the page's own world, the only one that sees what the element's events
 * carry; `page-window-wishes` talks to the main process.
 */
import type { EmbeddedPage, PageScripts } from '../../shared/page-scripts.ts';
import { makeControlledFrame, type NewWindowEvent } from '../controlled-frame.ts';

type Order = [
  id: number,
  command: string,
  value: { wish: number; token: string; url: string; joined: boolean } | number,
];

const run: PageScripts['page-window'] = ({ token, src, partition }: EmbeddedPage) => {
  const wishes = new Map<number, NewWindowEvent['window']>();
  let lastWish = 0;
  const add = (name: string) => {
    const element = makeControlledFrame(partition, name);
    element.addEventListener('newwindow', (event) => {
      event.preventDefault();
      const { window, targetUrl, windowOpenDisposition, initialWidth, initialHeight } = event as NewWindowEvent;
      wishes.set(++lastWish, window);
      const wish = { url: targetUrl, disposition: windowOpenDisposition, width: initialWidth, height: initialHeight };
      document.dispatchEvent(new CustomEvent('wish', { detail: JSON.stringify([name, lastWish, wish]) }));
    });
    element.addEventListener('close', () => element.remove());
    document.querySelector('main')!.append(element);
    return element;
  };
  // An identity provider asks in a window of its own: it lies over the page that opened it until it closes itself.
  document.addEventListener('order', (event) => {
    const [, command, value] = JSON.parse((event as CustomEvent<string>).detail) as Order;
    if (command === 'refuse') wishes.get(value as number)?.discard();
    if (command !== 'popup' || typeof value !== 'object') return;
    const window = wishes.get(value.wish);
    const popup = add(value.token);
    if (value.joined) return window?.attach(popup);
    window?.discard();
    popup.src = value.url;
  });
  document.addEventListener('DOMContentLoaded', () => {
    const element = add(token);
    element.addEventListener('loadstop', () => element.focus(), { once: true }); // so that people can type at once
    element.src = src;
  });
};
export default run;
