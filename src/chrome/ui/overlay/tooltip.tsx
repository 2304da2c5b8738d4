import { Tooltip } from '@base-ui/react/tooltip';
import { useEffect, useRef, useState } from 'react';
import { pointerMoved, watchPointerMoves } from '../pointer-moves.ts';
import type { Side } from './anchor.ts';
import { useSurfaceStyle } from './style.tsx';
import './overlay.css';

const SHOW_AFTER_MS = 450;
/** How long after a tooltip has closed the next one appears immediately, for users who move on to a neighbor. */
const WARM_MS = 500;

/** Which side of an element its tooltip is on. In a column of icons, a tooltip below one icon would cover the next. */
function sideOf(element: Element): Side {
  const rail = element.closest('.rail');
  return !rail ? 'bottom' : rail.matches('.right') ? 'left' : 'right';
}

type Shown = { element: HTMLElement; text: string };

/**
 * One tooltip for the whole frame: it reads `data-tip` from whatever is under the pointer or has keyboard focus, so that lists of thousands
 * of rows need no component for it.
 */
export function TooltipHost() {
  const [shown, setShown] = useState<Shown | null>(null);
  const style = useSurfaceStyle('tooltip');
  const last = useRef<Shown | null>(null);
  if (shown) last.current = shown;

  useEffect(() => {
    let timer = 0;
    let current: HTMLElement | null = null;
    let warmUntil = 0;
    const hide = () => {
      clearTimeout(timer);
      current = null;
      setShown((was) => {
        if (was) warmUntil = performance.now() + WARM_MS;
        return null;
      });
    };
    const consider = (target: EventTarget | null, wait: number) => {
      const element = target instanceof Element ? target.closest<HTMLElement>('[data-tip]') : null;
      if (element === current) return;
      hide();
      const text = element?.dataset.tip;
      if (!element || !text) return;
      current = element;
      timer = window.setTimeout(
        () => {
          if (element.isConnected) setShown({ element, text });
        },
        performance.now() < warmUntil ? 60 : wait,
      );
    };
    watchPointerMoves();
    const over = (event: PointerEvent) => {
      if (pointerMoved() && event.pointerType !== 'touch') consider(event.target, SHOW_AFTER_MS);
    };
    const focus = (event: FocusEvent) => {
      if (event.target instanceof Element && event.target.matches(':focus-visible'))
        consider(event.target, SHOW_AFTER_MS);
    };
    const options = { capture: true, passive: true };
    addEventListener('pointerover', over, options);
    addEventListener('focusin', focus, options);
    const gone = ['pointerdown', 'keydown', 'focusout', 'scroll', 'wheel', 'blur'] as const;
    for (const name of gone) addEventListener(name, hide, options);
    document.documentElement.addEventListener('pointerleave', hide);
    return () => {
      clearTimeout(timer);
      removeEventListener('pointerover', over, options);
      removeEventListener('focusin', focus, options);
      for (const name of gone) removeEventListener(name, hide, options);
      document.documentElement.removeEventListener('pointerleave', hide);
    };
  }, []);

  if (!last.current) return null;
  return (
    <Tooltip.Root open={shown !== null} disableHoverablePopup>
      <Tooltip.Portal>
        <Tooltip.Positioner
          className="ov-tip"
          anchor={last.current.element}
          positionMethod="fixed"
          side={sideOf(last.current.element)}
          sideOffset={6}
          collisionPadding={6}
        >
          <Tooltip.Popup className="tip" style={style}>
            {last.current.text}
          </Tooltip.Popup>
        </Tooltip.Positioner>
      </Tooltip.Portal>
    </Tooltip.Root>
  );
}
