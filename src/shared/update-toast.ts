/** The notice about an update of the browser. */
import type { Toast, UpdateStatus } from './records.ts';

export const UPDATE_TOAST_ID = 'update';
export const UPDATE_INSTALL_ACTION = 'install';

export function updateToast(update: UpdateStatus | null | undefined): Toast | null {
  const base = { id: UPDATE_TOAST_ID, kind: 'update', lifetime: 'sticky' } as const;
  const version = update?.version && `v${update.version}`;
  switch (update?.status) {
    case 'downloaded':
      return {
        ...base,
        title: version ? `Restart to update — ${version}` : 'Restart to update',
        meta: 'A new version downloaded in the background',
        actions: [
          { id: UPDATE_INSTALL_ACTION, label: 'Restart now', primary: true },
          { id: 'dismiss', label: 'Later' },
        ],
      };
    case 'downloading': {
      const pct = Math.round(update.percent ?? 0);
      return { ...base, title: 'Downloading update…', meta: `Downloading ${pct}%`, state: 'progressing', pct };
    }
    case 'installing':
      return { ...base, title: 'Installing…', ...(version && { meta: version }) };
    case 'error':
      // Without a version, only the update check failed, and it is retried automatically.
      return version
        ? { ...base, title: `${version} could not be installed`, ...(update.message && { meta: update.message }) }
        : null;
    default:
      return null;
  }
}
