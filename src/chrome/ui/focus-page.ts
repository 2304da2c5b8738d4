import { navRef } from '../state/refs.ts';
import { sharedTime } from '../../shared/press-time.ts';

/** Returns focus to the visited page when the frame is done with it and nothing else has taken it. */
export function focusPage(): void {
  const since = sharedTime();
  requestAnimationFrame(() => navRef.current?.takeKeyboard(since));
}
