/** The first page is in sight before the window knows its tabs. What the user does with them by then happens once it does. */
let waiting: (() => void)[] | null = [];

export function whenFilled(act: () => void): void {
  if (waiting) waiting.push(act);
  else act();
}

export function windowFilled(): void {
  const acts = waiting ?? [];
  waiting = null;
  for (const act of acts) act();
}
