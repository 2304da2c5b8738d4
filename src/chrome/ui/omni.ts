/** How the address field shows what is typed. */
import { typedAddress } from '../../shared/web-address.ts';

export { normalizeOmni, pageName, prettyUrl } from '../../shared/web-address.ts';

/** The icon for the typed text: "globe" if it will be opened as an address, "search" if it will be searched for. */
export function omniIcon(typed: string): 'lock' | 'globe' | 'search' {
  if (!typed.trim()) return 'lock';
  return typedAddress(typed) === null ? 'search' : 'globe';
}

export function elideMiddle(value: string, max = 44): string {
  const text = value.trim();
  if (text.length <= max) return text;
  if (max <= 1) return '…';
  const head = Math.ceil((max - 1) * 0.6);
  const tail = max - 1 - head;
  return text.slice(0, head) + '…' + (tail ? text.slice(-tail) : '');
}
