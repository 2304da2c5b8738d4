/** What the stand-ins in visited pages ask the main process, each on a channel of its own. */

export const SHARE_SCREEN = 'quib:share-screen';
export type ShareWish =
  { start: { video: boolean; audio: boolean } } | { id: number; answer: unknown } | { id: number; end: true };

/** Resolves once the user has said whether the page may use musical instruments. */
export const USE_MIDI = 'quib:use-midi';

/** Whether the page would get a permission without a question. */
export const PERMISSION_STATE = 'quib:permission-state';
