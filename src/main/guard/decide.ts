/** Whether a page can open a window or start a download: only in response to something that the user did. */
import { getDomain } from 'tldts';
import type { SitePermState } from '../../shared/records.ts';

/** The user's last click or key press in a page. `on` is unknown for most keys. */
export type Gesture = { at: number; on?: 'link' | 'control' | 'content'; url?: string; newTab?: boolean };
/** The last gestures in a page, in the opener of a popup that is loading for the first time, and in the window around them. */
export type Gestures = { now: number; page: Gesture | null; opener: Gesture | null; frame: Gesture | null };
export type Verdict =
  | { block: false }
  | {
      block: true;
      reason: 'site-blocked' | 'no-gesture' | 'popunder';
      notify: boolean;
      /** The link that was clicked, if the page opened something else instead. */
      restore?: { url: string; newTab: boolean };
    };

const GESTURE_MS = 5000;
/** For a gesture in the frame around the page, such as Enter in the address field. */
const FRAME_GESTURE_MS = 2000;

export const isWithin = (gesture: { at: number } | null | undefined, now: number, limit = GESTURE_MS): boolean =>
  !!gesture && Math.abs(now - gesture.at) <= limit; // the clock may have been set back
export const isWeb = (address: string): boolean => /^https?:\/\//i.test(address);
/** A window that the page will write into or send somewhere, such as a preview. Its first address is judged then. */
export const isBlank = (address: string): boolean => /^(about:blank)?$/.test(address);

const ALLOW: Verdict = { block: false };
const NO_GESTURE: Verdict = { block: true, reason: 'no-gesture', notify: true };
const SITE_BLOCKED: Verdict = { block: true, reason: 'site-blocked', notify: false };

export function decidePopup({
  url,
  openerUrl,
  isBackgroundTab,
  site,
  gesture,
}: {
  url: string;
  openerUrl: string;
  isBackgroundTab: boolean;
  site: SitePermState;
  gesture: Gesture | null;
}): Verdict {
  if (site === 'allow') return ALLOW;
  if (site === 'block') return SITE_BLOCKED;
  if (isBackgroundTab) return ALLOW;
  if (!gesture) return NO_GESTURE;
  const { on, url: link = '', newTab = false } = gesture;
  if (!on || on === 'control' || isBlank(url) || isSameSite(url, openerUrl)) return ALLOW;
  if (on === 'link' && (!isWeb(link) || withoutHash(link) === withoutHash(openerUrl))) return ALLOW; // a button made from a link
  if (on === 'link' && (url === link || isSameSite(url, link))) return ALLOW;
  return { block: true, reason: 'popunder', notify: true, ...(on === 'link' && { restore: { url: link, newTab } }) };
}

export function decideDownload({ now, site, page, opener, frame }: { site: SitePermState } & Gestures): Verdict {
  if (site === 'allow') return ALLOW;
  if (site === 'block') return SITE_BLOCKED;
  return isWithin(page, now) || isWithin(opener, now) || isWithin(frame, now, FRAME_GESTURE_MS) ? ALLOW : NO_GESTURE;
}

const withoutHash = (address: string): string => address.split('#')[0]!;

function isSameSite(one: string, other: string): boolean {
  const site = siteOf(one);
  return site !== null && site === siteOf(other);
}

function siteOf(address: string): string | null {
  const url = URL.parse(address.replace(/^blob:/i, '')); // the site that created the blob
  if (url?.protocol === 'file:') return 'file://';
  if (url?.protocol === 'quib-ext:') return `quib-ext://${url.host}`;
  if (!url || !isWeb(url.href)) return null;
  return getDomain(url.hostname, { allowPrivateDomains: true }) ?? url.hostname;
}
