export { Dialog, Question } from './dialog.tsx';
export { Menu, PaneItem } from './menu.tsx';
export { Overlay } from './overlay.tsx';
export { TooltipHost } from './tooltip.tsx';
