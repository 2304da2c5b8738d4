/** What the stand-ins in visited pages ask the main process, each on a channel of its own. */
export const SHARE_SCREEN = 'quib:share-screen';
export type ShareWish = { video: boolean; audio: boolean };
/** What becomes of a share, by its number. */
export const SHARE_STEP = 'quib:share-step';
export type ShareStep = { id: number; answer: unknown } | { id: number; end: true };

/** Resolves once the user has said whether the page may use musical instruments. */
export const USE_MIDI = 'quib:use-midi';

/** The page wants the mouse for itself; answers whether it has it. Then comes what mouse and keys do, until it is free again. */
export const LOCK_POINTER = 'quib:lock-pointer';
export const FREE_POINTER = 'quib:free-pointer';
export const LOCKED_INPUT = 'quib:locked-input';
export type LockedInput = { state: 'locked' | 'free' } | { mouse: MouseAct } | { key: KeyAct };
type Modifiers = { shiftKey: boolean; altKey: boolean };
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

/** Whether Escape is the page's own while it fills the screen. */
export const KEEP_ESCAPE = 'quib:keep-escape';

/** Which letter stands on which key, as pairs of the key's place and its letter. */
export const KEYBOARD_LAYOUT = 'quib:keyboard-layout';

/** Whether the engine may ask for a security key on behalf of the page now. */
export const USE_SECURITY_KEY = 'quib:use-security-key';

/** The page has a film that is to float over everything, and hands over what shows it; answered with what connects both, or null. */
export const FLOAT_FILM = 'quib:float-film';
/** The same from a film's own menu, with null for a film that cannot. */
export const FLOAT_PRESSED = 'quib:float-pressed';
/** The pointer is at a film with the engine's own buttons, for the first time. */
export const FILM_POINTED_AT = 'quib:film-pointed-at';

/** What the user has decided about a permission, by the name that pages know. */
export const PERMISSION_STATE = 'quib:permission-state';

/** Whether the page is connected with another browser, as in a call. */
export const CONNECTED = 'quib:connected';

/** The names of the devices that the user has chosen; null for sites that may use none. It is told again when they change. */
export const CHOSEN_DEVICES = 'quib:chosen-devices';
/** The name of the speaker that the user has chosen, or "" for that of the system. It is told again when it changes. */
export const CHOSEN_SPEAKER = 'quib:chosen-speaker';
/** What the page uses from now on. */
export const USED_DEVICES = 'quib:used-devices';
export type UsedDevices = { video: boolean; audio: boolean; names: string[] };
export type ChosenDevices = Partial<Record<'videoinput' | 'audioinput' | 'audiooutput', string>>;
