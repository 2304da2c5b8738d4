/** The stack of notices, and the buttons of notices that the page itself made. */
import type { Toast, UpdateStatus } from '../../shared/records.ts';

export const UPDATE_TOAST_ID = 'update';
export const UPDATE_INSTALL_ACTION = 'install';

const localActions = new Map<string, (actionId: string) => void>();

export function upsertToast(toasts: Toast[], toast: Toast): Toast[] {
  const index = toasts.findIndex(({ id }) => id === toast.id);
  return index < 0 ? [...toasts, toast] : toasts.with(index, toast);
}

export function patchToast(toasts: Toast[], id: string, patch: Partial<Toast>): Toast[] {
  return toasts.map((toast) => (toast.id === id ? { ...toast, ...patch } : toast));
}

export const dismissToast = (toasts: Toast[], id: string): Toast[] => toasts.filter((toast) => toast.id !== id);

export const registerLocalToastAction = (id: string, run: (actionId: string) => void): void => void localActions.set(id, run);

/** Runs once; false when the notice came from the main process, which then wants to hear of the click. */
export function runLocalToastAction(id: string, actionId: string): boolean {
  const run = localActions.get(id);
  localActions.delete(id);
  run?.(actionId);
  return run !== undefined;
}

export function updateToast(update: UpdateStatus | null | undefined): Toast | null {
  const base = { id: UPDATE_TOAST_ID, kind: 'update', lifetime: 'sticky' } as const;
  const version = update?.version && `v${update.version}`;
  switch (update?.status) {
    case 'downloaded':
      return {
        ...base,
        title: version ? `Restart to update — ${version}` : 'Restart to update',
        meta: 'A new version downloaded in the background',
        actions: [{ id: UPDATE_INSTALL_ACTION, label: 'Restart now', primary: true }, { id: 'dismiss', label: 'Later' }],
      };
    case 'downloading': {
      const pct = Math.round(update.percent ?? 0);
      return { ...base, title: 'Downloading update…', meta: `Downloading ${pct}%`, state: 'progressing', pct };
    }
    case 'installing':
      return { ...base, title: 'Installing…', ...(version && { meta: version }) };
    default:
      return null;
  }
}
