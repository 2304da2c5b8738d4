import type { Window } from '../../platform/index.ts';

/** A background run never steals keyboard focus. */
export function bringToFront(window: Window, env: Readonly<Record<string, string | undefined>>): void {
  if (window.minimized) window.restore();
  if (env.QUIB_BACKGROUND_LAUNCH !== '1') window.focus();
}
