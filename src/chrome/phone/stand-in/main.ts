/**
 * The screen of the phone on which the frame can be tried: the pages, the drawer over them, and next to it everything that the frame
 * asks for.
 */
import type { Native } from '../../host/phone/native.ts';
import { type Call, createNativeApp } from './native-app.ts';
import './stand-in.css';

/**
 * Plays the phone's screen in a browser page: an iframe for each tab that has been shown, a drawer
 * with the frame's page, and a growing list of calls. The app made by createNativeApp decides what
 * happens and calls back here to display it. Its native object is put into the drawer's window as
 * `browser`, where the page inside can call it.
 */
const params = new URLSearchParams(location.search);
const byId = (id: string) => document.getElementById(id)!;
const [pages, drawer, calls] = [byId('pages'), byId('drawer') as HTMLIFrameElement, byId('calls')];
/**
 * Kept by tab id, so that switching back shows a page as it was left instead of loading it again.
 */
const frames = new Map<string, HTMLIFrameElement>();
let shown: HTMLIFrameElement | null = null;

const app = createNativeApp(
  {
    show(tab) {
      for (const frame of frames.values()) frame.hidden = true;
      if (!tab) return;
      shown = frames.get(tab.id) ?? null;
      if (!shown) {
        shown = document.createElement('iframe');
        shown.title = tab.url;
        frames.set(tab.id, shown);
        pages.append(shown);
      }
      shown.hidden = false;
      // Setting src loads the page, so it is set only for a new address. The comparison uses the
      // dataset because src reads back in resolved form and could differ from the same address.
      if (shown.dataset.url !== tab.url) shown.src = shown.dataset.url = tab.url;
    },
    reload() {
      if (shown?.dataset.url) shown.src = shown.dataset.url;
    },
    drop(tabId) {
      frames.get(tabId)?.remove();
      frames.delete(tabId);
    },
    openDrawer: (open) => document.body.toggleAttribute('data-drawer', open),
    called([method, ...args]: Call) {
      const line = document.createElement('li');
      line.textContent = `${method}(${args.map((argument) => JSON.stringify(argument)).join(', ')})`;
      calls.prepend(line);
      // standIn is declared further down, which works because creating the app makes no calls yet.
      standIn.calls.push([method, ...args]);
    },
  },
  { serviceOrigin: params.get('service')!, tabs: Number(params.get('tabs') ?? 8) },
);

/** Used by tests and from the console. */
const standIn = { calls: [] as Call[], tell: app.tell, native: app.native };
Object.assign(globalThis, { standIn });

byId('menu').onclick = () => document.body.toggleAttribute('data-drawer', true);
byId('keyboard').onclick = () => {
  const isUp = document.body.toggleAttribute('data-keyboard');
  const page = drawer.contentWindow as Window & { CustomEvent: typeof CustomEvent };
  page.dispatchEvent(new page.CustomEvent('keyboard-height', { detail: { height: isUp ? 260 : 0 } }));
};
// Runs at each load, since a reloaded drawer has a new window without `browser` and without this
// listener.
drawer.addEventListener('load', () => {
  (drawer.contentWindow as unknown as { browser: Native }).browser = app.native;
  drawer.contentWindow!.addEventListener('contextmenu', (event) => event.preventDefault()); // a phone's app doesn't show the engine's menu
});
drawer.src = 'phone.html';
// The drawer has registered no listeners yet, so the lists sent here reach nobody; each listener
// gets its value when it registers.
app.start();
document.body.toggleAttribute('data-drawer', true);
