const CARE_MS = 500;

/**
 * Tells whether a click or key press answers a dialog that appeared unasked. `since` is when it became visible. One meant for whatever was
 * there a moment ago must not count, so it takes half a second without any: fast clicking never confirms anything.
 */
export function careFrom(since: number): (pressedAt: number) => boolean {
  return (pressedAt) => {
    const isMeant = pressedAt - since >= CARE_MS;
    if (!isMeant) since = Math.max(since, pressedAt);
    return isMeant;
  };
}
