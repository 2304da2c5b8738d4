import type { CSSProperties } from 'react';

export type SurfaceVariant = 'dialog' | 'toast';

/** The style of a raised box. All of them look alike; the variant says what the box is for. */
export function surfaceStyle(_variant: SurfaceVariant): CSSProperties {
  return { borderRadius: 0, boxShadow: 'var(--shadow)', border: '1px solid var(--line)' };
}
