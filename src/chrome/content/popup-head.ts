/** Says whose page a popup shows. Else the address bar, which stays with the page below, would vouch for it. */
import { siteName } from '../ui/site-names.ts';
import type { GuestView } from './guest-view.ts';

export function popupHead(popup: GuestView): HTMLElement {
  const head = document.createElement('header');
  const show = () => {
    const { url } = popup;
    const name = siteName(url);
    head.title = url;
    head.dataset.safe = String(url.startsWith('https:'));
    head.replaceChildren(
      ...(name
        ? [part('site-before', name.before), part('site-domain', name.domain + name.after)]
        : [part('site-domain', url || 'about:blank')]),
    );
  };
  show();
  popup.on('navigate', show);
  return head;
}

function part(className: string, text: string): HTMLElement {
  const element = document.createElement('span');
  element.className = className;
  const words = document.createElement('bdi');
  words.textContent = text;
  element.append(words);
  return element;
}
