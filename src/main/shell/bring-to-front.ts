import type { Window } from '../../platform/index.ts';

/** A run in the background never takes the keyboard from whoever works in front. */
export function bringToFront(window: Window, env: Readonly<Record<string, string | undefined>>): void {
  if (window.minimized) window.restore();
  if (env.QUIB_BACKGROUND_LAUNCH !== '1') window.focus();
}
