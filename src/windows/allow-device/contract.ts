/** Another device wants the account's key. Whoever closes the window has not allowed it. */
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
