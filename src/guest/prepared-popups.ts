/**
 * A page and the windows that it opens at its own site. Such a window keeps the one of its blank document, and as long as it loads
 * the engine gives it no scripts of ours (seen in 156). So it begins blank, and goes to its address once it has them.
 */

const HERE = 'quib-here';
/** Who has heard nothing by then loads all the same. */
const PATIENCE_MS = 2000;

export function openPrepared(): void {
  dispatchEvent(new Event(HERE));
  window.open = new Proxy(window.open, {
    apply(open, self, given: Parameters<typeof window.open>) {
      const [address = '', name, features = ''] = given;
      const url = URL.parse(String(address), document.baseURI);
      const keepsWindow = address && url?.origin === origin && !/noopener|noreferrer/i.test(String(features));
      // Those that are refused or open behind the page are known by their address.
      if (!keepsWindow || !navigator.userActivation.isActive || opensBehind()) return Reflect.apply(open, self, given);
      const popup = Reflect.apply(open, self, ['', name, features]) as Window | null;
      if (!popup) return popup;
      if (!isBlank(popup) || 'QuibNative' in popup) {
        popup.location.href = url.href; // it was there before
        return popup;
      }
      const go = () => {
        clearTimeout(timer);
        popup.removeEventListener(HERE, go);
        if (!popup.closed && isBlank(popup)) popup.location.replace(url.href);
      };
      const timer = setTimeout(go, PATIENCE_MS);
      popup.addEventListener(HERE, go);
      return popup;
    },
  });
}

function opensBehind(): boolean {
  const { event } = window;
  return event instanceof MouseEvent && (event.ctrlKey || event.metaKey || event.button === 1);
}

function isBlank(popup: Window): boolean {
  try {
    return popup.location.href === 'about:blank';
  } catch {
    return false; // another site's
  }
}
