/** Sites as web apps, and what they store. */
import type { CatalogSite } from '../records.ts';
import { confirmed, event, everyWindow, type Refused, request } from './declared.ts';

export type PageIcon = { src: string; sizes: string; type?: string; purpose?: string };
/** A page's web app manifest as extracted by the main process. */
export type PageManifest = {
  name?: string;
  startUrl?: string;
  scope?: string;
  icon?: string;
  iconSet?: PageIcon[];
  hasManifest?: boolean;
  display?: string;
};

export const NO_PAGE = { ok: false, reason: 'no-page' } as const satisfies Refused;

export const sitesBridge = {
  commands: {
    'sites-catalog': request<() => CatalogSite[]>({ from: everyWindow }),
    /** A data URL. `site` is the page that uses the icon. `NO_PAGE` if it has to be open for that. */
    'fetch-icon': request<(icon: { url: string; site?: string }) => string | Refused | null>({
      from: everyWindow,
      perMinute: 240,
    }),
    'clear-site-data': confirmed<
      (site: {
        domain: string;
        subdomains: boolean;
        types: string[];
        /** Visited origins, since the engine can't tell which subdomains have stored something. */
        origins?: string[];
      }) => { ok: true; hosts: string[] } | { ok: false; reason?: string }
    >(
      {
        title: 'Clear site data',
        message: 'Clear cookies and site data for this site?',
        detail:
          'You will be signed out of the site and its offline data on this device is removed. This cannot be undone.',
        button: 'Clear',
        declined: { ok: false, reason: 'cancelled' },
      },
      { from: everyWindow },
    ),
  },
  events: { 'vantle:manifest': event<[of: { wcId: number; parsed: PageManifest | null }]>('record') },
};
