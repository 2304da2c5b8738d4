const CARE_MS = 500;

/**
 * Tells whether a press on the answers of a question counts, for a question that appears unasked. `since` is when it came into sight. A
 * press that was meant for what was there a moment ago says nothing about the question, so one counts only after half a second without any:
 * who clicks on fast never agrees.
 */
export function careFrom(since: number): (pressedAt: number) => boolean {
  return (pressedAt) => {
    const isMeant = pressedAt - since >= CARE_MS;
    if (!isMeant) since = Math.max(since, pressedAt);
    return isMeant;
  };
}
