/** How much disk the engine may use for what it has loaded once. */
export type HttpCache = {
  name: 'http-cache';
  given: { megabytes: number };
  says: { save: [typed: string] };
  hears: {
    /** The size parsed from the typed text, which now applies. */
    saved: [megabytes: number];
    failed: [why: string];
  };
  answer: never;
};
