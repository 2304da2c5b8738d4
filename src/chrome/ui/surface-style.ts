import type { CSSProperties } from 'react';

export type SurfaceVariant = 'dialog' | 'toast';

/** Every raised box of the frame looks alike; the variant says what it is for. */
export function surfaceStyle(_variant: SurfaceVariant): CSSProperties {
  return { borderRadius: 0, boxShadow: 'var(--shadow)', border: '1px solid var(--line)' };
}
