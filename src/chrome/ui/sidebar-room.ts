/**
 * The width of the sidebar, which determines where everything next to it goes. The page keeps at least 320 pixels, or half of a very
 * small window.
 */
export const giveSidebar = (width: number): void =>
  document.documentElement.style.setProperty('--sbw', `min(${width}px, max(50vw, 100vw - 320px))`);
