import type { ComponentProps } from 'react';

type IconButtonProps = Omit<ComponentProps<'button'>, 'title'> & {
  /** Names the button for screen readers; also its tooltip, unless `tip` is set. */
  label: string;
  tip?: string;
  pressed?: boolean;
};

export function IconButton({ label, tip = label, pressed, className = '', ...rest }: IconButtonProps) {
  return (
    <button
      type="button"
      {...rest}
      className={`icon-button ${className}`}
      aria-label={label}
      aria-pressed={pressed}
      data-tip={tip}
    />
  );
}
