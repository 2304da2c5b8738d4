/** Lets developers' tools look into tabs. */
import { event, everyWindow, request } from './declared.ts';

export const inspectBridge = {
  routes: {
    /** Tabs that were told before go by their id alone. Who hears "unwatched" sends everything the next time. */
    'vantle:inspect:set-source': request<
      (source: {
        tabs: (string | { tabId: string })[];
        apps: unknown[];
        revision: number;
      }) => { unwatched: boolean } | null
    >({ from: everyWindow }),
    'vantle:inspect:invoke': request<(request: { channel: string; payload: unknown }) => unknown>({
      from: everyWindow,
    }),
    'vantle:inspect:watch': request<(target: { event: string }) => null>({ from: everyWindow }),
    'vantle:inspect:unwatch': request<(target: { event: string }) => null>({ from: everyWindow }),
  },
  events: { 'vantle:inspect:event': event<[seen: { event: string; data: unknown }]>('record') },
};
