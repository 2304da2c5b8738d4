export type PasskeyPin = {
  name: 'passkey-pin';
  given: { mode: PinMode; line: string; least: number };
  says: {
    /** The PIN so far and the new one, as entered. When the change fails, the window stays open and hears the problem. */
    change: [current: string, next: string];
  };
  hears: { problem: [text: string] };
  /** The PIN that was entered or set. */
  answer: string;
};
export type PinMode = 'create' | 'enter' | 'change';
