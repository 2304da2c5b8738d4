/** The only connection from the palette to a search service that completes what is typed. It sends as little as possible. */
import { http } from '../base/http.ts';
import { type Capability, fields, perWindow } from '../shell/index.ts';

const SHORTEST = 3;
const LONGEST = 80;
const MOST = 6;
const LONGEST_SUGGESTION = 160;
/** Matches an address: a name with dots or this machine's own, plus whatever can follow a host. */
const HOST = /^(?:localhost|(?:[a-z0-9_-]+\.)+[a-z0-9_-]+)(?::\d+)?(?:$|[/?#])/i;

/** The window's pending request, if any. */
const active = perWindow((): { current: { requestId: string; abort: AbortController } | null } => ({ current: null }));

const refused = (error: string) => ({ ok: false as const, error, suggestions: [] as [] });

export const suggestions: Capability = {
  name: 'suggestions',
  routes: {
    'vantle:remote-suggestions:request': async (context, search) => {
      const endpoint = URL.parse(context.shell.settings.remoteSuggestEndpoint);
      if (endpoint?.protocol !== 'https:') return refused('unavailable');
      const { requestId, query: typed } = fields(search);
      if (typeof requestId !== 'string' || !/^[a-z0-9-]{1,80}$/i.test(requestId)) return refused('invalid');
      const query = minimizeRemoteSuggestionQuery(typed);
      if (query === null) return refused('minimized');

      const window = active.of(context);
      window.current?.abort.abort();
      const mine = (window.current = { requestId, abort: new AbortController() });
      endpoint.searchParams.set('q', query);
      const answer = await http(endpoint.href, {
        headers: { Accept: 'application/json' },
        maxRedirects: 0,
        signal: mine.abort.signal,
      })
        .then((reply) => {
          if (reply.status >= 300 && reply.status < 400) return null;
          return reply.ok ? sanitizeRemoteSuggestions(reply.json()) : [];
        })
        .catch(() => null);
      if (window.current !== mine) return refused('cancelled');
      window.current = null;
      return answer ? { ok: true, suggestions: answer } : refused('unavailable');
    },
    'vantle:remote-suggestions:cancel': (context, search) => {
      const window = active.of(context);
      if (window.current?.requestId === fields(search).requestId) {
        window.current?.abort.abort();
        window.current = null;
      }
      return { ok: true };
    },
  },
  windowClosed: (context) => active.of(context).current?.abort.abort(),
};

/** The text to send to the search service. Null if it looks like a web or email address, or hardly like a search; then nothing is sent. */
export function minimizeRemoteSuggestionQuery(typed: unknown): string | null {
  if (typeof typed !== 'string') return null;
  const query = typed.replace(/\s+/g, ' ').trim();
  const isPrivate = query.includes('@') || query.includes('://') || HOST.test(query);
  return isPrivate || query.length < SHORTEST || query.length > LONGEST ? null : query;
}

export function sanitizeRemoteSuggestions(answer: unknown): string[] {
  const { suggestions: given } = fields(answer);
  const kept = new Map<string, string>();
  for (const one of Array.isArray(given) ? given : []) {
    if (typeof one !== 'string') continue;
    const text = one
      .replace(/[\p{Cc}\p{Cf}]/gu, '')
      .trim()
      .slice(0, LONGEST_SUGGESTION);
    const key = text.toLocaleLowerCase();
    if (text && !kept.has(key)) kept.set(key, text);
    if (kept.size === MOST) break;
  }
  return [...kept.values()];
}
