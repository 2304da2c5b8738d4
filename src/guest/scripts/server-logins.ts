/**
 * Answers servers and proxies that want a name and a password, in place of the engine's own question. Whoever holds the element prevents
 * the event's default and calls `answer`, with null if there is none: then the page shows the server's refusal.
 */
import type { ServerLogin } from '../../shared/guest-wire.ts';
import type { LoginWanted, PageScripts } from '../../shared/page-scripts.ts';
import type { ControlledFrame } from '../controlled-frame.ts';

type AuthRequired = Event & {
  request: { url: string; type: string };
  response: { auth: { challenger: { host: string; port: number }; isProxy: boolean; realm?: string } };
  setCredentials(credentials: Promise<{ username: string; password: string }>, options: { signal: AbortSignal }): void;
};
type Watched = ControlledFrame & { request: { createWebRequestInterceptor(options: object): EventTarget } };

const run: PageScripts['server-logins'] = ({ id }) => {
  const filters = (globalThis.quibFilters ??= new Map());
  if (!filters.has(id)) filters.set(id, { take: (element: Element) => answer(element as Watched), end() {} });
};
export default run;

function answer(element: Watched): void {
  const interceptor = element.request.createWebRequestInterceptor({
    urlPatterns: ['*://*/*'],
    resourceTypes: ['main-frame', 'sub-frame'], // pictures and the like are refused without a question, and load faster
    blocking: true,
  });
  interceptor.addEventListener('authrequired', (event) => {
    const { request, response } = event as AuthRequired;
    const { challenger, isProxy, realm = '' } = response.auth;
    const forPage = request.type === 'main-frame';
    const login = Promise.withResolvers<{ username: string; password: string }>();
    const refusal = new AbortController();
    (event as AuthRequired).setCredentials(login.promise, { signal: refusal.signal });
    const detail: LoginWanted = {
      wanted: {
        origin: isProxy ? `http://${challenger.host}:${challenger.port}` : new URL(request.url).origin,
        realm,
        proxy: isProxy,
        forPage,
      },
      answer(given: ServerLogin | null) {
        if (given) login.resolve({ username: given.name, password: given.secret });
        else refusal.abort();
      },
    };
    const isUnheard = element.dispatchEvent(new CustomEvent('login-wanted', { detail, cancelable: true }));
    if (isUnheard) refusal.abort(); // a hidden page
  });
}
