import { nearPast } from '../../shared/past.ts';
import type { CreateGuestView } from '../content/guest-view.ts';

let lastId = 0;

/** Creates a page that only shows its address and goes through the events of a load. */
export const fakeGuest: CreateGuestView = ({ url, tabId }) => {
  const element = document.createElement('div');
  element.dataset.tabId = tabId;
  element.tabIndex = -1;
  Object.assign(element.style, { padding: '48px', background: '#fff', color: '#191919', font: '20px serif' });
  const listeners = new Map<string, Set<(...args: any[]) => void>>();
  const tell = (name: string, ...args: unknown[]) => {
    for (const listener of [...(listeners.get(name) ?? [])]) listener(...args);
  };
  const entries = [url];
  let index = 0;
  const view = {
    element,
    id: -1,
    url: '',
    title: '',
    loading: false,
    touched: false,
    written: false,
    posted: false,
    isFile: false,
    usedAt: 0,
    get stacks() {
      return nearPast({ entries, index });
    },
    get canGoBack() {
      return index > 0;
    },
    get canGoForward() {
      return index < entries.length - 1;
    },
    on(name: string, listener: (...args: any[]) => void) {
      const heard = listeners.get(name) ?? new Set();
      listeners.set(name, heard.add(listener));
      return () => heard.delete(listener);
    },
    load(next: string) {
      entries.splice(++index, Infinity, next);
      arrive();
    },
    undo() {
      view.back();
    },
    back() {
      if (index > 0) {
        index--;
        arrive();
      }
    },
    forward() {
      if (index < entries.length - 1) {
        index++;
        arrive();
      }
    },
    reload: arrive,
    stop() {},
    run: async () => null,
    async answers() {},
    objects: async () => false,
    framesMind: async () => false,
    setHanging() {},
    setMuted() {},
    rest() {},
    press() {},
    async heard() {},
    keepKeys() {},
    sendKeys() {},
    edit() {},
    copyImageAt() {},
    replaceMisspelling() {},
    download() {},
    find() {},
    stopFind() {},
    leaveFullscreen() {},
    interrupt() {},
    async halt() {},
    dispose() {},
  };
  function arrive() {
    tell('start-loading');
    tell('sets-out');
    setTimeout(() => {
      view.url = entries[index]!;
      element.textContent = view.url;
      tell('navigate', { url: view.url, inPage: false, mainFrame: true });
      tell('title', `${new URL(view.url).hostname} ${new URL(view.url).pathname}`);
      tell('stop-loading');
    }, 400);
  }
  setTimeout(() => {
    view.id = ++lastId;
    tell('attached');
    arrive();
  });
  return view;
};
