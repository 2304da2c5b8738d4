import type { ComponentProps } from 'react';
import { type SurfaceVariant, surfaceStyle } from './surface-style.ts';

export function Surface({
  variant,
  className = '',
  style,
  ...rest
}: { variant: SurfaceVariant } & ComponentProps<'div'>) {
  const own = { ...surfaceStyle(variant), background: 'var(--raise)', color: 'var(--fg)', overflow: 'hidden' };
  return <div {...rest} className={`surface ${className}`} style={{ ...own, ...style }} />;
}
