/** What pages ask and the user answers, and the decisions kept for each site. */
import type { SitePermState, SitePerms } from '../records.ts';
import { accountWindows, event, everyWindow, type Refused, request, state } from './declared.ts';

type Done = { ok: true };

export type PermissionQuestion = { id: number; permission: string; origin: string };
export type ScreenQuestion = {
  id: number;
  origin: string;
  sources: { id: string; name: string; kind: string; thumbnail?: string }[];
};
export type CertificateQuestion = {
  id: number;
  host: string;
  error: string;
  fingerprint: string;
  issuer: string;
  subject: string;
  validStart: number;
  validExpiry: number;
};

export const permissionsBridge = {
  commands: {
    'permission-respond': request<
      /** `notNow`: nothing is saved, and the site may ask again. */
      (answer: { id: number; allow: boolean; notNow?: true }) => { ok: boolean }
    >({
      from: everyWindow,
      perMinute: 30,
    }),
    'cert-respond': request<(answer: { id: number; trust: boolean; remember: boolean }) => { ok: boolean }>({
      from: everyWindow,
      perMinute: 20,
    }),
    'display-media-respond': request<(answer: { id: number; sourceId?: string }) => { ok: boolean; cancelled?: true }>({
      from: everyWindow,
    }),
    'site-permissions-list': request<() => { sites: SitePerms[] }>({ from: accountWindows, refused: { sites: [] } }),
    'site-permissions-get': request<(site: { origin: string }) => { site: SitePerms | null }>({
      from: accountWindows,
      refused: { site: null },
    }),
    'site-permissions-set': request<
      (decision: { origin: string; permission: string; state: SitePermState }) => Done | Refused
    >({ from: accountWindows, perMinute: 30 }),
    /** Defaults to all sites. */
    'site-permissions-reset': request<(site?: { origin?: string }) => Done | Refused>({ from: accountWindows }),
  },
  events: {
    'vantle:permission-request': event<[asked: PermissionQuestion]>('record'),
    'vantle:display-media-request': event<[asked: ScreenQuestion]>('record'),
    'vantle:display-media-dismiss': event<[asked: { id: number }]>('record'),
    'vantle:cert-request': event<[asked: CertificateQuestion]>('record'),
    /** Hosts whose certificate could not be verified, but which the user lets pages reach anyway. */
    'vantle:unverified-hosts': state<[hosts: string[]]>('list'),
  },
};
