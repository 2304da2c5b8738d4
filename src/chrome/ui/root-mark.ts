import { useLayoutEffect } from 'react';

const uses = new Map<string, number>();

/**
 * Sets `data-NAME` on the document's root while the caller is mounted and `isOn`, for style rules elsewhere. A rule with ":has" would do
 * the same, but then each change in the frame makes the engine restyle all of it: 30 ms for one menu.
 */
export function useRootMark(name: string, isOn = true): void {
  useLayoutEffect(() => {
    if (!isOn) return;
    const count = (by: number) => {
      const now = (uses.get(name) ?? 0) + by;
      uses.set(name, now);
      document.documentElement.toggleAttribute(`data-${name}`, now > 0);
    };
    count(1);
    return () => count(-1);
  }, [name, isOn]);
}
