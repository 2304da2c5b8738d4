/** A site that sends messages to those who want them, written as such sites are. */
import type { Page } from './pages.ts';

export const push: Record<string, Page> = {
  '/news': {
    about:
      'Subscribes to pushes with the key in ?key=, and with ?bare without a worker that knows what to do with them',
    body: '<button id="join">Tell me more</button> <button id="leave">Enough</button><p id="state">…</p>',
    script: `const params = new URLSearchParams(location.search);
      const keyBytes = (text) => Uint8Array.from(atob(text.replaceAll('-', '+').replaceAll('_', '/')), (sign) => sign.charCodeAt(0));
      const ready = navigator.serviceWorker.register(params.has('bare') ? '/worker.js' : '/news-worker.js').then(() => navigator.serviceWorker.ready);
      const tell = (subscription) => { globalThis.subscription = subscription; state.textContent = subscription ? 'subscribed' : 'not subscribed'; };
      ready.then((registration) => registration.pushManager.getSubscription()).then(tell);
      join.onclick = async () => {
        if ((await Notification.requestPermission()) !== 'granted') return (state.textContent = 'refused');
        const registration = await ready;
        registration.pushManager.subscribe({ userVisibleOnly: true, applicationServerKey: keyBytes(params.get('key') ?? '') })
          .then(tell, (error) => { state.textContent = error.name + ': ' + error.message; });
      };
      leave.onclick = async () => { await subscription.unsubscribe(); tell(null); };`,
  },
  '/news-worker.js': {
    about: 'Its worker',
    respond: ({ response }) =>
      void response.writeHead(200, { 'content-type': 'text/javascript' }).end(`
        self.addEventListener('install', () => self.skipWaiting());
        self.addEventListener('push', (event) => {
          if (!(self.Notification && self.Notification.permission === 'granted')) return;
          const { headline, text, page, tag, slow } = event.data.json();
          if (slow) event.waitUntil(new Promise(() => {})); // as if the worker also reported to a server that never answers
          event.waitUntil(self.registration.showNotification('News: ' + headline, {
            body: text, tag, data: { page }, actions: [{ action: 'later', title: 'Later' }],
          }));
        });
        self.addEventListener('message', ({ data }) => self.registration.showNotification('Own: ' + data));
        self.addEventListener('notificationclick', (event) => {
          event.notification.close();
          const page = event.action === 'later' ? '/page?title=Later' : event.notification.data.page;
          event.waitUntil(clients.matchAll({ type: 'window' }).then((open) => {
            const known = open.find(({ url }) => new URL(url).pathname + new URL(url).search === page);
            return known ? known.focus() : clients.openWindow(page);
          }));
        });`),
  },
};
