/** Another device asks for the account's key. Closing the window denies the request. */
export type AllowDevice = {
  name: 'allow-device';
  given: {
    /** The new device's name, as that device gives it. */
    label: string;
    /** The new device shows the same code. */
    code: string;
  };
  says: Record<string, never>;
  hears: Record<string, never>;
  answer: 'grant' | 'deny';
};
