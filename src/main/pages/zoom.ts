/** The one zoom that all visited pages share, in whole steps. */
import { perShell, type Shell } from '../shell/index.ts';
import { applyZoomToGuests, nextZoomStep, zoomFactor, zoomPercent } from './zoom-steps.ts';

const steps = perShell(() => 0);

export const pageZoom = (shell: Shell): number => zoomFactor(steps.of(shell));
export const pageZoomPercent = (shell: Shell): number => zoomPercent(steps.of(shell));
export const stepZoom = (shell: Shell, direction: number): void => set(shell, nextZoomStep(steps.of(shell), direction));
export const resetZoom = (shell: Shell): void => set(shell, 0);

function set(shell: Shell, step: number): void {
  steps.set(shell, step);
  applyZoomToGuests(shell.platform.contents, step);
}
