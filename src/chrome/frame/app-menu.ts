import type { ChromeState } from '../state/types.ts';
import { type MenuItem, sections } from '../ui/overlay/index.ts';

export function appMenuItems(
  { split, activeAppId }: Pick<ChromeState, 'split' | 'activeAppId'>,
  appId: string,
): MenuItem[] {
  return sections(
    [
      { id: 'go-home', label: 'Go home' },
      { id: 'rename', label: 'Rename…' },
      { id: 'site-perms', label: 'Site permissions…' },
    ],
    split ? [{ id: 'make-primary', label: 'Make primary' }] : [],
    [
      {
        id: 'hibernate-app',
        label: 'Hibernate',
        disabled: appId === activeAppId,
        title: appId === activeAppId ? 'This app is open' : undefined,
      },
      { id: 'open-split', label: 'Open in split view' },
      { id: 'open-new-window', label: 'Open in new window' },
      { id: 'demote', label: 'Turn into tab' },
      { id: 'close-app', label: 'Remove', danger: true },
    ],
  );
}
