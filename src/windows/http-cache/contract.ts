/** How much disk the engine may use for what it has loaded once. */
export type HttpCache = {
  name: 'http-cache';
  given: { megabytes: number };
  says: { save: [typed: string] };
  hears: {
    /** What was made of the typed text. */
    saved: [megabytes: number];
    failed: [why: string];
  };
  answer: never;
};
