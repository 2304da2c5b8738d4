import { navRef } from '../state/refs.ts';

/** Gives the keys back to the visited page when the frame is done with them and nothing else took the focus. */
export function focusPage(): void {
  const since = performance.timeOrigin + performance.now();
  requestAnimationFrame(() => navRef.current?.takeKeyboard(since));
}
