import { Popover } from '@base-ui/react/popover';
import { type CSSProperties, type ReactNode, useRef } from 'react';
import { type Align, type Anchor, type Side, useAnchor } from './anchor.ts';
import { keepTabInside } from '../tab-key.ts';
import { firstFocus, isSecondPress, useFocusReturn, useHoldKeyboard } from './focus.ts';
import { useSurfaceStyle } from './style.tsx';
import './overlay.css';

type OverlayProps = {
  open: boolean;
  anchor: Anchor;
  side?: Side;
  align?: Align;
  offset?: number;
  label: string;
  /** Called on Escape or a click outside. */
  onDismiss(): void;
  width?: number;
  style?: CSSProperties;
  children: ReactNode;
  'data-id'?: string;
};

/** A raised box beside its anchor. It follows the anchor, and scrolls if there is too little room. */
export function Overlay({
  open,
  anchor,
  side = 'bottom',
  align = 'start',
  offset = 6,
  label,
  onDismiss,
  width,
  style,
  children,
  ...rest
}: OverlayProps) {
  const surface = useSurfaceStyle('popover');
  const returnFocus = useFocusReturn(open);
  const target = useAnchor(anchor);
  const popup = useRef<HTMLDivElement>(null);
  useHoldKeyboard(open, popup);
  return (
    <Popover.Root
      open={open}
      onOpenChange={(next, { reason }) => {
        if (!next && !(reason === 'outside-press' && isSecondPress())) onDismiss();
      }}
    >
      <Popover.Portal>
        {/* Visited pages tell us nothing of a press on them, so a clear layer catches it. */}
        <Popover.Backdrop className="ov-catch" data-overlay-backdrop="" />
        <Popover.Positioner
          className="ov-layer"
          data-overlay-layer=""
          anchor={target}
          positionMethod="fixed"
          side={side}
          align={align}
          sideOffset={offset}
          collisionPadding={8}
        >
          <Popover.Popup
            ref={popup}
            className="popover scrolls"
            style={{ ...surface, width, ...style }}
            data-id={rest['data-id']}
            aria-label={label}
            initialFocus={firstFocus(popup)}
            finalFocus={returnFocus}
            onKeyDown={keepTabInside}
          >
            {children}
          </Popover.Popup>
        </Popover.Positioner>
      </Popover.Portal>
    </Popover.Root>
  );
}
