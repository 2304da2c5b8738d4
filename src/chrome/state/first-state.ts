/**
 * What the user does with tabs before the window knows them. The first page is already visible by then, so these actions wait and are
 * carried out once the tabs are known.
 */
let waiting: (() => void)[] | null = [];
const known = Promise.withResolvers<void>();

/** Resolves when the window knows its tabs. */
export const filled = known.promise;

/** Runs a user's action once the window knows its tabs. */
export function whenFilled(act: () => void): void {
  if (waiting) waiting.push(act);
  else act();
}

/** Whether a user's action has yet to begin. */
export const isActing = (): boolean => !!waiting?.length;

export function windowFilled(): void {
  const acts = waiting ?? [];
  waiting = null;
  known.resolve();
  for (const act of acts) act();
}
