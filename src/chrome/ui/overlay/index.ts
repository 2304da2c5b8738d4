export { pointAnchor, type Align, type Anchor, type Rect, type Side } from './anchor.ts';
/** Boxes and menus of a window, or a phone's sheets: the build decides, as it does for the host. */
export { Dialog, Menu, Overlay, PaneItem, TooltipHost } from '#surfaces';
export type { DismissReason } from './menu.tsx';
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
export { OverlayProvider, useSurfaceStyle, VANTLE_OVERLAY, type OverlayStyle, type SurfaceKind } from './style.tsx';
