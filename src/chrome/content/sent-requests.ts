/**
 * Tells what a page sends to servers by itself, once they have answered. The element hears of that without holding anything up, and of
 * answers too that the page does not read. Only pages that wait for such news cost anything.
 */
import { REFUSED, type Sent } from '../../shared/guest-wire.ts';
import { sharedTime } from '../../shared/press-time.ts';

/** The engine's own access to an element's requests. */
export type Requests = { createWebRequestInterceptor(options: object): EventTarget };
type Told = Event & { request: { id: string; method: string }; response?: { statusCode: number } };

const ONLY_ASKS = /^(GET|HEAD|OPTIONS)$/;

/** Returns a function that stops this. */
export function watchSent(requests: Requests, tell: (sent: Sent) => void): () => void {
  const underway = new Map<string, number>();
  const hear = (event: Event) => {
    const { type, request, response } = event as Told;
    const at = underway.get(request.id);
    if (type === 'beforerequest') {
      // A redirect repeats the same request and may turn it into a read-only one.
      if (at === undefined && !ONLY_ASKS.test(request.method)) underway.set(request.id, sharedTime());
      return;
    }
    underway.delete(request.id);
    if (at !== undefined && response && type === 'responsestarted')
      tell({ at, isRefused: response.statusCode >= REFUSED });
  };
  const interceptor = requests.createWebRequestInterceptor({
    urlPatterns: ['*://*/*'],
    resourceTypes: ['xmlhttprequest'],
    blocking: false,
  });
  const types = ['beforerequest', 'responsestarted', 'erroroccurred'];
  for (const type of types) interceptor.addEventListener(type, hear);
  return () => {
    for (const type of types) interceptor.removeEventListener(type, hear);
  };
}
