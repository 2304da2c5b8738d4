/** The user signs in to the code host elsewhere, with a short code from here. Closing the window ends the sign-in. */
export type DeviceCode = {
  name: 'device-code';
  given: {
    code: string;
    /** The address where the user enters the code, in readable form. */
    place: string;
  };
  says: { open: [] };
  hears: Record<string, never>;
  answer: never;
};
