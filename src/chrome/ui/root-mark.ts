import { useLayoutEffect } from 'react';

const uses = new Map<string, number>();

/**
 * Puts `data-NAME` on the document's root while the caller is shown and `isOn`, for rules that depend on it elsewhere. A rule with
 * ":has" would do the same, but then each change of the frame makes the engine style all of it anew: 30 ms for one menu.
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
