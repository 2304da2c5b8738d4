/** Completions of what is typed into the palette, from a search service that the user agreed to. */
import { defaultWindows, request } from './declared.ts';

type Suggestions = { ok: true; suggestions: string[] } | { ok: false; error: string; suggestions: [] };

export const suggestionsBridge = {
  routes: {
    'vantle:remote-suggestions:request': request<(search: { requestId: string; query: string }) => Suggestions>({
      from: defaultWindows,
      refused: { ok: false, error: 'unavailable', suggestions: [] },
    }),
    'vantle:remote-suggestions:cancel': request<(search: { requestId: string }) => { ok: boolean }>({
      from: defaultWindows,
      refused: { ok: false },
    }),
  },
};
