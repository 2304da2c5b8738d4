const CARE_MS = 500;

/**
 * For what answers a question that appears unasked, given the time since when it is in sight. A press that was meant for what was
 * there a moment ago says nothing about it, so one counts only after half a second without any: who clicks on fast never agrees.
 */
export function careFrom(since: number): (pressedAt: number) => boolean {
  return (pressedAt) => {
    const isMeant = pressedAt - since >= CARE_MS;
    if (!isMeant) since = Math.max(since, pressedAt);
    return isMeant;
  };
}
