/** The stack of notifications, and the buttons of those that the page itself has created. */
import type { Toast } from '../../shared/records.ts';

const localActions = new Map<string, (actionId: string) => void>();

export function upsertToast(toasts: Toast[], toast: Toast): Toast[] {
  const index = toasts.findIndex(({ id }) => id === toast.id);
  return index < 0 ? [...toasts, toast] : toasts.with(index, toast);
}

export function patchToast(toasts: Toast[], id: string, patch: Partial<Toast>): Toast[] {
  return toasts.map((toast) => (toast.id === id ? { ...toast, ...patch } : toast));
}

export const dismissToast = (toasts: Toast[], id: string): Toast[] => toasts.filter((toast) => toast.id !== id);

export const registerLocalToastAction = (id: string, run: (actionId: string) => void): void =>
  void localActions.set(id, run);

/** Runs the action of a toast's button. False if the toast came from the main process, which then needs to know about the click. */
export function runLocalToastAction(id: string, actionId: string): boolean {
  const run = localActions.get(id);
  localActions.delete(id);
  run?.(actionId);
  return run !== undefined;
}
