/** What the stand-ins in visited pages ask the main process, each on a channel of its own. */
export const SHARE_SCREEN = 'quib:share-screen';
export type ShareWish = { video: boolean; audio: boolean };
/** Events of a share, by its number. */
export const SHARE_STEP = 'quib:share-step';
export type ShareStep = { id: number; answer: unknown } | { id: number; end: true };

/** Resolves once the user has decided whether the page may use MIDI devices. */
export const USE_MIDI = 'quib:use-midi';

/** The page requests a pointer lock; the answer says whether it has it. Mouse and key events follow until the pointer is free again. */
export const LOCK_POINTER = 'quib:lock-pointer';
export const FREE_POINTER = 'quib:free-pointer';
export const LOCKED_INPUT = 'quib:locked-input';
export type LockedInput = { state: 'locked' | 'free' } | { mouse: MouseAct } | { key: KeyAct };
type Modifiers = { shiftKey: boolean; altKey: boolean; ctrlKey: boolean };
type MouseAct = Modifiers & {
  type: string;
  movementX: number;
  movementY: number;
  button: number;
  buttons: number;
  deltaX?: number;
  deltaY?: number;
  deltaMode?: number;
};
type KeyAct = Modifiers & {
  type: string;
  key: string;
  code: string;
  location: number;
  repeat: boolean;
  keyCode: number;
};

/** The keys that the page receives while it is full screen, by their positions. An empty list means all; null means none. */
export const FULL_SCREEN_KEYS = 'quib:full-screen-keys';

/** The keyboard layout, as pairs of a key's position and its character. */
export const KEYBOARD_LAYOUT = 'quib:keyboard-layout';

/** The page's own "Back" or "Forward" (-1 or 1) may lead beyond the engine's history, whose length it adds. */
export const STEP_BEYOND = 'quib:step-beyond';

/** Whether the user has written something into the PDF file that the page is, and not saved it. */
export const PDF_IS_CHANGED = 'quib:pdf-is-changed';
/** The engine's own page that shows PDF files. */
export const PDF_VIEWER = 'chrome-extension://mhjfbmdgcfjbbpaeojofohoefgiehjai';
/** The user has followed a link in a PDF, perhaps while writing in a field there. Sent by its viewer. */
export const PDF_LINK = 'quib:pdf-link';
export type LinkKeys = { ctrlKey?: boolean; shiftKey?: boolean };

/** Whether the engine may now ask for a security key on behalf of the page. */
export const USE_SECURITY_KEY = 'quib:use-security-key';

/**
 * The page wants its video to float above everything, and provides the data to display it; the answer is the data that connects both, or
 * null.
 */
export const FLOAT_FILM = 'quib:float-film';
/** The same from a video's own menu, with null for a video that can't float. */
export const FLOAT_PRESSED = 'quib:float-pressed';
/** The pointer or the focus has come to a player with the engine's own controls for the first time. */
export const PLAYER_APPROACHED = 'quib:player-approached';

/** The user's decision about a permission, by the name that pages use. */
export const PERMISSION_STATE = 'quib:permission-state';

/** Whether the page is connected to another browser, for example in a call. */
export const CONNECTED = 'quib:connected';

/** The names of the devices that the user has chosen; null for sites that may use none. Sent again when they change. */
export const CHOSEN_DEVICES = 'quib:chosen-devices';
/** The name of the speaker that the user has chosen, or "" for the system's default. Sent again when it changes. */
export const CHOSEN_SPEAKER = 'quib:chosen-speaker';
/** The devices that the page now uses. */
export const USED_DEVICES = 'quib:used-devices';
export type UsedDevices = { video: boolean; audio: boolean; names: string[] };
export type ChosenDevices = Partial<Record<'videoinput' | 'audioinput' | 'audiooutput', string>>;
