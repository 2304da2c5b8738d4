import type { MouseEvent } from 'react';

/** Acts on mouse down without taking focus, so that a menu around the control stays as it is. */
const onPress = (act: () => void) => ({
  onMouseDown: (event: MouseEvent) => {
    event.preventDefault();
    event.stopPropagation();
    if (event.button === 0) act();
  },
  onClick: (event: MouseEvent) => event.stopPropagation(),
});

export type SegOption<T extends string> = { v: T; label: string };

/** A choice inside a menu row. The row has the name and handles the keys, so the parts are only for the pointer. */
export function Seg<T extends string>({
  value,
  options,
  onPick,
}: {
  value: T;
  options: SegOption<T>[];
  onPick(value: T): void;
}) {
  return (
    <span className="mseg" aria-hidden>
      {options.map(({ v, label }) => (
        <span key={v} className={v === value ? 'on' : ''} {...onPress(() => onPick(v))}>
          {label}
        </span>
      ))}
    </span>
  );
}

export function Stepper({ value, onStep }: { value: string; onStep(direction: 1 | -1): void }) {
  return (
    <span className="mstep" aria-hidden>
      <span {...onPress(() => onStep(-1))}>−</span>
      <b>{value}</b>
      <span {...onPress(() => onStep(1))}>+</span>
    </span>
  );
}
