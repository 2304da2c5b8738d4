/** Another device wants the account's key. Whoever closes the window has not allowed it. */
export type AllowDevice = {
  name: 'allow-device';
  given: {
    /** As it calls itself. */
    label: string;
    /** It shows the same one. */
    code: string;
  };
  says: Record<string, never>;
  hears: Record<string, never>;
  answer: 'grant' | 'deny';
};
