/** Ads and trackers: how many requests were stopped, and where that is switched off. For everything it is the frame's setting "adblock". */
import type { AdblockStats } from '../records.ts';
import { everyWindow, request, state } from './declared.ts';

/** `site` is the registered domain that the switch applies to; "" if the page has none. */
export type PageBlocking = { webContentsId: number; site: string; on: boolean; blocked: number };

export const adblockBridge = {
  commands: {
    'adblock-stats': request<() => AdblockStats>({ from: everyWindow }),
    /** Null if the window has no such page. */
    'adblock-page': request<(page: { webContentsId: number }) => PageBlocking | null>({ from: everyWindow }),
    /** Switches blocking for the page's whole site. Reloads the page, since blocked content is missing from it. */
    'adblock-site': request<(choice: { webContentsId: number; on: boolean }) => PageBlocking | null>({
      from: everyWindow,
    }),
  },
  events: { 'vantle:adblock-page': state<[page: PageBlocking]>('record') },
};
