import { isHeading, isSeparator, type MenuItem } from '../../ui/overlay/menu-items.ts';

/**
 * Rows and palette commands whose service does not exist yet. They keep their place and say so; whoever brings the service
 * takes its line out.
 */
const MISSING: ReadonlySet<string> = new Set([
  'check-updates',
  'import-bookmarks',
  'sync',
  'reader',
  'adblock',
  'translate',
  'picture-in-picture',
  'translate-restore',
  'group-tab-chat',
  'group-chat',
  'discuss-chat',
  'share-chat',
  'chat',
  'extensions',
  'media',
  'feedback',
  'protection',
  'inspector',
  'passwords',
  'sessions',
]);

export const NOT_AVAILABLE = 'Not available yet';

export const isMissing = (id: string): boolean => MISSING.has(id) || id.startsWith('translate-');

export function sayMissing(items: MenuItem[]): MenuItem[] {
  return items.map((item) =>
    isSeparator(item) || isHeading(item) || !isMissing(item.id)
      ? item
      : {
          ...item,
          disabled: true,
          submenu: undefined,
          accel: undefined,
          checked: undefined,
          value: item.checked === undefined ? undefined : NOT_AVAILABLE,
          title: NOT_AVAILABLE,
        },
  );
}
