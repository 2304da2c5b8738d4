/** Another device asks for the account's key. Closing the window denies the request. */
export type AllowDevice = {
  name: 'allow-device';
  given: {
    /** The new device's name for itself. */
    label: string;
    /** Also shown on the new device. */
    code: string;
  };
  says: Record<string, never>;
  hears: Record<string, never>;
  answer: 'grant' | 'deny';
};
