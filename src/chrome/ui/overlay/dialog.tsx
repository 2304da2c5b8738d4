import { Dialog as Base } from '@base-ui/react/dialog';
import { X } from 'lucide-react';
import { type ReactNode, useEffect, useRef } from 'react';
import { careFrom } from '../../../shared/care.ts';
import { keepOutOfFullScreen } from '../full-screen.ts';
import { useRootMark } from '../root-mark.ts';
import { useDimmedRim } from '../window-rim.ts';
import { keepTabInside } from '../tab-key.ts';
import { firstFocus, isSecondPress, useFocusReturn, useKeepFocus } from './focus.ts';
import { useSurfaceStyle } from './style.tsx';
import './overlay.css';

type DialogProps = {
  title: string;
  /** Shown before the title. */
  icon?: ReactNode;
  onClose(): void;
  width?: number;
  height?: number;
  /** Set if the content draws its own heading; the close button is then alone in the corner. */
  hideHeader?: boolean;
  /** A sheet sits on an edge of the window and fills its length. */
  sheet?: 'left' | 'right' | 'bottom';
  children: ReactNode;
  'data-id'?: string;
};

/** What a dialog asks. It is read out with the title, while the focus is already at the answers. */
export const Question = Base.Description;

/** Some dialogs wait for something first, and appear just as the user clicks elsewhere. That click does not close them. */
function useCare(): (pressedAt: number) => boolean {
  const isMeant = useRef((_pressedAt: number): boolean => false);
  useEffect(() => {
    const frame = requestAnimationFrame((shownAt) => {
      isMeant.current = careFrom(shownAt);
    });
    return () => cancelAnimationFrame(frame);
  }, []);
  return (pressedAt) => isMeant.current(pressedAt);
}

/** A card over the dimmed window. It is mounted for as long as its owner wants to show it. */
export function Dialog({
  title,
  icon,
  onClose,
  width = 520,
  height,
  hideHeader = false,
  sheet,
  children,
  ...rest
}: DialogProps) {
  const style = useSurfaceStyle(sheet ? 'sheet' : 'dialog');
  const returnFocus = useFocusReturn(true);
  const popup = useRef<HTMLDivElement>(null);
  useKeepFocus(popup);
  useDimmedRim();
  useEffect(keepOutOfFullScreen, []);
  useRootMark('dialog');
  const isMeant = useCare();
  const close = (
    <Base.Close className={`icon-button ${hideHeader ? 'dialog-corner' : ''}`} aria-label="Close" data-tip="Close">
      <X size={15} />
    </Base.Close>
  );
  return (
    <Base.Root
      open
      onOpenChange={(next, { reason, event }) => {
        if (!next && !(reason === 'outside-press' && (isSecondPress() || !isMeant(event.timeStamp)))) onClose();
      }}
    >
      <Base.Portal>
        <Base.Backdrop className="dlg-scrim" data-overlay-backdrop="" />
        <Base.Popup
          ref={popup}
          className={`dialog ${sheet ? `sheet sheet-${sheet}` : ''}`}
          data-overlay-layer=""
          data-id={rest['data-id'] ?? 'dialog'}
          style={{ ...style, width: sheet === 'bottom' ? undefined : width, height }}
          aria-label={title}
          initialFocus={firstFocus(popup)}
          finalFocus={returnFocus}
          onKeyDown={keepTabInside}
        >
          {hideHeader ? (
            close
          ) : (
            <header className="dialog-head">
              {icon}
              {/* Live, because a screen reader says nothing of the focus if what had it, such as a menu, disappears at the same time. */}
              <Base.Title className="cut" aria-live="polite">
                {title}
              </Base.Title>
              {close}
            </header>
          )}
          <div className="dialog-body scrolls">{children}</div>
        </Base.Popup>
      </Base.Portal>
    </Base.Root>
  );
}
