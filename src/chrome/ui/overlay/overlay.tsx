import { Popover } from '@base-ui/react/popover';
import { type CSSProperties, type ReactNode, useRef } from 'react';
import { type Align, type Anchor, type Side, useAnchor } from './anchor.ts';
import { keepTabInside } from '../tab-key.ts';
import { firstFocus, isSecondPress, useFocusReturn, useHoldKeyboard } from './focus.ts';
import { pageBesidePopover } from './page-beside.ts';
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
  /** The press that closed the box also takes the keyboard to the page, where it must not return to the last field after that. */
  const isLeftForPage = useRef(false);
  return (
    <Popover.Root
      open={open}
      onOpenChange={(next, { reason, event }) => {
        if (next || (reason === 'outside-press' && isSecondPress())) return;
        isLeftForPage.current = event instanceof MouseEvent && pageBesidePopover(event) !== null;
        onDismiss();
      }}
    >
      <Popover.Portal>
        {/* Visited pages tell us nothing of a press on them, so a clear layer catches it, and the page gets it from there. */}
        <Popover.Backdrop className="ov-catch" data-overlay-backdrop="" data-lets-through="" />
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
            finalFocus={() => (isLeftForPage.current ? false : returnFocus())}
            onKeyDown={keepTabInside}
          >
            {children}
          </Popover.Popup>
        </Popover.Positioner>
      </Popover.Portal>
    </Popover.Root>
  );
}
