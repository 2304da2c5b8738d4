/** Calls `end` when its owner has gone. The result forgets it. */
export type Life = (end: () => void) => () => void;
