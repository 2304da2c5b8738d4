/** The first page is in sight before the window knows its tabs. What the user does with them by then happens once it does. */
let waiting: (() => void)[] | null = [];
const known = Promise.withResolvers<void>();

/** The window knows its tabs. */
export const filled = known.promise;

/** Does what the user wants once the window knows its tabs. */
export function whenFilled(act: () => void): void {
  if (waiting) waiting.push(act);
  else act();
}

/** Something that the user wants has yet to begin. */
export const isActing = (): boolean => !!waiting?.length;

export function windowFilled(): void {
  const acts = waiting ?? [];
  waiting = null;
  known.resolve();
  for (const act of acts) act();
}
