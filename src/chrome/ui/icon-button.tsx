import type { ComponentProps } from 'react';

type IconButtonProps = Omit<ComponentProps<'button'>, 'title'> & {
  /** Names the button for those who don't see it; the tooltip unless `tip` says otherwise. */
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
