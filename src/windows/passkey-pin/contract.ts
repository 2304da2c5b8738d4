export type PasskeyPin = {
  name: 'passkey-pin';
  given: { mode: PinMode; line: string; least: number };
  says: {
    /** The current PIN and the new one, as entered. If the change fails, the window stays open and shows the problem. */
    change: [current: string, next: string];
  };
  hears: { problem: [text: string] };
  /** The PIN as entered or newly set. */
  answer: string;
};
export type PinMode = 'create' | 'enter' | 'change';
