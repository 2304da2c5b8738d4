/**
 * The element of the page that a window shows first. It is made before the window's own scripts have even arrived, by a copy of
 * this function that the engine runs as text; so it uses nothing from outside of its own body.
 */
// biome-ignore-start lint/suspicious/noExplicitAny: page globals are unknown here
export function startFirstPage({
  url,
  src,
  token,
  partition,
}: {
  url: string;
  src: string;
  token: string;
  partition: string;
}): void {
  const page = globalThis as any;
  const { document } = page;
  document.addEventListener(
    'readystatechange',
    () => {
      const make = (tag: string, className: string, ...children: unknown[]) => {
        const element = document.createElement(tag);
        if (className) element.className = className;
        element.append(...children);
        return element;
      };
      const element = make('controlledframe', '');
      element.setAttribute('partition', partition);
      element.setAttribute('name', token);
      const unheard: unknown[] = [];
      for (const name of [
        'loadabort',
        'loadredirect',
        'loadcommit',
        'audiostatechanged',
        'close',
        'permissionrequest',
        'dialog',
        'newwindow',
      ]) {
        element.addEventListener(name, (event: any) => {
          if (!page.vantleFirst) return;
          event.preventDefault(); // the answer comes later
          unheard.push(event);
        });
      }
      const card = make('main', 'content-card', make('div', 'guests', make('div', 'guest-frame', element)));
      card.dataset.tabHost = 'webview';
      page.vantleFirst = { url, token, element, unheard };
      document.body.prepend(card);
      element.src = src;
    },
    { once: true },
  );
}
// biome-ignore-end lint/suspicious/noExplicitAny: see above
