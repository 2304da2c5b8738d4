/** Boxes and menus of a window, or a phone's sheets: the build decides, as it does for the host. */
export { Dialog, Menu, Overlay, PaneItem, Question, TooltipHost } from '#surfaces';
export {
  type MenuHeading,
  type MenuItem,
  type MenuRow,
  type MenuSeparator,
  type PaneHandle,
  SEPARATOR,
  sections,
} from '../../state/menu-items.ts';
export { type Align, type Anchor, pointAnchor, type Rect, type Side } from './anchor.ts';
export type { DismissReason } from './menu.tsx';
export { OverlayProvider, type OverlayStyle, type SurfaceKind, useSurfaceStyle, VANTLE_OVERLAY } from './style.tsx';
