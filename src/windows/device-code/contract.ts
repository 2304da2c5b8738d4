/** The user signs in to the code host elsewhere, with a short code from here. Closing the window ends that. */
export type DeviceCode = {
  name: 'device-code';
  given: {
    code: string;
    /** Where it is entered, as people read it. */
    place: string;
  };
  says: { open: [] };
  hears: Record<string, never>;
  answer: never;
};
