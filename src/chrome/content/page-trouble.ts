/** What went wrong with a tab's page, for the layer that says so and offers a way out. */
import type { ThreatVerdict } from '../../shared/threats.ts';
import { isServiceOrigin } from '../../shared/settings.ts';
import { settings } from '../state/boot-record.ts';
import { clearDockFailure, setDockFailure } from '../state/dock-status.ts';
import type { GuestView } from './guest-view.ts';
import { askToResend } from './page-dialog.ts';

const OFFLINE = -106;
/** The connection was closed or reset. */
const CUT_OFF = [-100, -101];
/** The server's certificate has expired or is not valid yet, or this computer's clock is wrong. */
export const DATE_INVALID = -201;
/** The answer to a form is no longer there. */
const FORM_NEEDED = -400;

export type Trouble =
  /**
   * `openPlain`, for a server without HTTPS: opens the same address over HTTP. `signIn`, if the network may want a sign-in first: opens the
   * page that asks for it.
   */
  | { kind: 'failed'; url: string; code: number; openPlain?: () => void; signIn?: () => void }
  | { kind: 'stopped'; url: string }
  /** The page was the response to a form, and is gone. Nothing is loaded until the user wants its address. */
  | { kind: 'answered'; url: string }
  | { kind: 'crashed' }
  | { kind: 'unresponsive' }
  /** A page of the same site, in another tab, has asked something and holds this one up. */
  | { kind: 'waiting' };
/**
 * The tab was about to open a known harmful address, and stayed where it was. `webContentsId`: the page for which the main process has
 * recorded it.
 */
export type Threat = { url: string; verdict: ThreatVerdict; webContentsId?: number };
type Entry = Trouble & { recover: () => void };

const troubles = new Map<string, Entry>();
/** The secure sites that could not be reached since the last one that could. */
const outOfReach = new Set<string>();
const threats = new Map<string, Threat>();
const listeners = new Set<() => void>();

export const troubleOf = (tabId: string | null): Entry | null => (tabId !== null && troubles.get(tabId)) || null;

/** The threat that a tab was about to open. Whatever happens in the page, the warning stays until the user navigates the tab elsewhere. */
export const threatTo = (tabId: string | null): Threat | null => (tabId !== null && threats.get(tabId)) || null;

export function warnOfThreat(tabId: string, threat: Threat): void {
  threats.set(tabId, threat);
  publish();
}

export function forgetThreat(tabId: string): void {
  if (threats.delete(tabId)) publish();
}

/** The address that the tab couldn't open, which the user sees and may want to correct. */
export function failedAddress(tabId: string | null): string | null {
  const threat = threatTo(tabId);
  if (threat) return threat.url;
  const trouble = troubleOf(tabId);
  return trouble?.kind === 'failed' || trouble?.kind === 'answered' ? trouble.url : null;
}

/** The main button of the card over a tab, once it is drawn. */
export const cardButton = (tabId: string): HTMLElement | null =>
  document.querySelector(`[data-over="${CSS.escape(tabId)}"] .primary`);

export function subscribeTrouble(listener: () => void): () => void {
  listeners.add(listener);
  return () => listeners.delete(listener);
}

export function setTrouble(tabId: string, trouble: Trouble, recover: () => void): void {
  troubles.set(tabId, { ...trouble, recover });
  if (trouble.kind === 'crashed' || trouble.kind === 'failed')
    setDockFailure(tabId, trouble.kind === 'crashed' ? 'renderer' : 'network', recover);
  publish();
}

export function clearTrouble(tabId: string): void {
  clearDockFailure(tabId);
  if (troubles.delete(tabId)) publish();
}

/** Before a page is reloaded: asks the user if that may repeat what a form has done. */
export async function mayResend({ posted, element }: GuestView, trouble: Trouble | null): Promise<boolean> {
  if (!posted || trouble?.kind === 'unresponsive') return true;
  if (trouble?.kind !== 'failed') return askToResend(element);
  // Even if the server refused the connection: that may have been the engine's second attempt.
  return askToResend(element, trouble.code === FORM_NEEDED ? 'forgotten' : 'missing');
}

/**
 * Whether the network itself may be the reason, as in hotels and on trains: until users have signed in there, it answers in place of the
 * sites, or not at all.
 */
export function mayWantSignIn(url: string, code: number): boolean {
  const { protocol, host } = URL.parse(url) ?? {};
  if (protocol !== 'https:' || !host || code === OFFLINE || code === DATE_INVALID) return false;
  outOfReach.add(host);
  return isCertificateError(code) || CUT_OFF.includes(code) || outOfReach.size > 1;
}

/** The service's own pages say nothing about the network: they may come from this computer. */
export function reached(url: string): void {
  if (url.startsWith('https:') && !isServiceOrigin(url, settings())) outOfReach.clear();
}

export const isCertificateError = (code: number): boolean => code <= -200 && code > -300;

function publish(): void {
  for (const listener of [...listeners]) listener();
}
