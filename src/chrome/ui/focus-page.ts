import { navRef } from '../state/refs.ts';

/** When the frame is done and nothing else took the focus, the keys belong to the visited page again. */
export function focusPage(): void {
  const since = performance.timeOrigin + performance.now();
  requestAnimationFrame(() => navRef.current?.takeKeyboard(since));
}
