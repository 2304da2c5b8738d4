import type { SitePermState } from './records.ts';

/** Notifications that a visited page sends to the desktop: its requests, and in return what happens to each. */
export const NOTES = 'quib:notes';

export type PageNote = { title: string; body: string; silent: boolean; requireInteraction: boolean; tag: string };
export type NoteWish = { ask: true } | { id: string; note: PageNote } | { id: string; close: true };
export type NotePermission = 'default' | 'granted' | 'denied';
/** Available before the page's first script if the user has decided something. */
export const SITE_DECISIONS = 'quib:site-decisions';
export type SiteDecisions = { notifications: SitePermState; popups: boolean };
export const NOTE_PERMISSIONS: Record<SitePermState, NotePermission> = {
  allow: 'granted',
  block: 'denied',
  ask: 'default',
};
/** The page's permission, or an event of the notification with this id. */
export type NoteNews = ['permission', NotePermission] | [id: string, 'show' | 'click' | 'close' | 'error'];
