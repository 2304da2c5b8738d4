export { pointAnchor, type Align, type Anchor, type Rect, type Side } from './anchor.ts';
export { Dialog } from './dialog.tsx';
export { Menu, PaneItem, type DismissReason } from './menu.tsx';
export {
  NOT_AVAILABLE,
  sections,
  SEPARATOR,
  type MenuHeading,
  type MenuItem,
  type MenuRow,
  type MenuSeparator,
  type PaneHandle,
} from '../../state/menu-items.ts';
export { Overlay } from './overlay.tsx';
export { OverlayProvider, useSurfaceStyle, VANTLE_OVERLAY, type OverlayStyle, type SurfaceKind } from './style.tsx';
export { TooltipHost } from './tooltip.tsx';
