import type { ReactNode } from 'react';
import { Overlay } from './overlay/index.ts';

type PopupProps = {
  anchorEl: Element | null;
  open: boolean;
  onClose(): void;
  placement?: 'bottom-start' | 'bottom-end' | 'right-start';
  width?: number;
  label: string;
  children: ReactNode;
};

/** The frame's popover: a raised box at a button. */
export function Popup({ anchorEl, open, onClose, placement = 'bottom-start', width, label, children }: PopupProps) {
  if (!open) return null;
  return (
    <Overlay
      open
      anchor={{ kind: 'element', ref: { current: anchorEl } }}
      label={label}
      width={width}
      onDismiss={onClose}
      data-id="popup"
      side={placement === 'right-start' ? 'right' : 'bottom'}
      align={placement === 'bottom-end' ? 'end' : 'start'}
    >
      {children}
    </Overlay>
  );
}
