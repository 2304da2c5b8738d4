/** Notices that a visited page sends to the desktop. The page asks on this channel, and hears on it what becomes of each. */
export const NOTES = 'quib:notes';

export type PageNote = { title: string; body: string; silent: boolean; tag: string };
export type NoteWish = { ask: true } | { id: string; note: PageNote } | { id: string; close: true };
export type NotePermission = 'default' | 'granted' | 'denied';
/** The page's permission, or what happened to the notice with this id. */
export type NoteNews = ['permission', NotePermission] | [id: string, 'show' | 'click' | 'close' | 'error'];
