/**
 * Removes the name of the embedding from a page's first request. That request is sent before the engine can be told what to say about
 * itself (see `brands.ts` of the platform).
 */
import type { ControlledFrame } from '../controlled-frame.ts';
import type { PageScripts } from '../../shared/page-scripts.ts';

type BeforeSendHeaders = Event & { request: { headers: Headers }; setRequestHeaders(headers: Headers): void };
type Watched = ControlledFrame & { request: { createWebRequestInterceptor(options: object): EventTarget } };

const NAMES = ['sec-ch-ua', 'sec-ch-ua-full-version-list'];

const run: PageScripts['ordinary-brands'] = ({ id }) => {
  const filters = (globalThis.quibFilters ??= new Map());
  if (!filters.has(id))
    filters.set(id, { take: (element: Element) => cleanFirstRequest(element as Watched), end() {} });
};
export default run;

function cleanFirstRequest(element: Watched): void {
  const interceptor = element.request.createWebRequestInterceptor({
    urlPatterns: ['https://*/*'], // others are not told any names
    resourceTypes: ['main-frame'],
    blocking: true,
    includeHeaders: 'cors', // with "all", the engine takes a slower path
  });
  const clean = (event: Event) => {
    interceptor.removeEventListener('beforesendheaders', clean);
    const { request } = event as BeforeSendHeaders;
    const headers = new Headers(request.headers);
    for (const name of NAMES) {
      const brands = headers.get(name)?.split(', ');
      if (brands) headers.set(name, brands.filter((brand) => !brand.startsWith('"ControlledFrame"')).join(', '));
    }
    (event as BeforeSendHeaders).setRequestHeaders(headers);
  };
  interceptor.addEventListener('beforesendheaders', clean);
}
