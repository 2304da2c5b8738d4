/** What pages know about the browser around them: the chat app a lot, all others only whether it is light or dark. */
import type { PageHost } from '../shared/quib-host.ts';
import { chatBridge } from './chat-bridge.ts';

export function offerBrowser(host: PageHost, chat: string): void {
  const value = Object.freeze(origin === chat && top === window ? chatBridge(host) : { onContext, onShare });
  Object.defineProperty(window, 'quibBrowser', { value, enumerable: true, configurable: true });
}

function onContext(listener: (context: object) => void): () => void {
  const dark = matchMedia('(prefers-color-scheme: dark)');
  const tell = () => {
    try {
      listener({ embedded: true, theme: dark.matches ? 'dark' : 'light' });
    } catch {
      // errors in the page's own listener are its own business
    }
  };
  tell();
  dark.addEventListener('change', tell);
  return () => dark.removeEventListener('change', tell);
}

const onShare = () => () => {};
