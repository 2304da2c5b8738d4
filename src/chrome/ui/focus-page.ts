import { navRef } from '../state/refs.ts';
import { sharedTime } from '../../shared/press-time.ts';

/** Gives the keys back to the visited page when the frame is done with them and nothing else took the focus. */
export function focusPage(): void {
  const since = sharedTime();
  requestAnimationFrame(() => navRef.current?.takeKeyboard(since));
}
