import type { Requests } from './sent-requests.ts';

type BeforeSendHeaders = Event & {
  request: { url: string; headers: Headers };
  setRequestHeaders(headers: Headers): void;
};

/**
 * Names the site as the origin of the requests for this address, also of a reload. Call this before the element enters the document, or its
 * first request may slip through.
 */
export function nameReferrer(requests: Requests, address: string): void {
  const { origin } = new URL(address);
  const interceptor = requests.createWebRequestInterceptor({
    urlPatterns: [`${origin}/*`],
    resourceTypes: ['main-frame'],
    blocking: true,
    includeHeaders: 'all', // without it, the engine ignores this header
  });
  interceptor.addEventListener('beforesendheaders', (event) => {
    const { request } = event as BeforeSendHeaders;
    if (request.url !== address || request.headers.has('referer')) return;
    const headers = new Headers(request.headers);
    headers.set('referer', `${origin}/`);
    (event as BeforeSendHeaders).setRequestHeaders(headers);
  });
}
