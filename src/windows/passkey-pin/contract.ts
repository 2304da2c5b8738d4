export type PasskeyPin = {
  name: 'passkey-pin';
  given: { mode: PinMode; line: string; least: number };
  says: {
    /** What was entered. Wrong when it is about a change, the window stays and says so. */
    change: [current: string, next: string];
  };
  hears: { problem: [text: string] };
  /** The PIN that was entered or set. */
  answer: string;
};
export type PinMode = 'create' | 'enter' | 'change';
