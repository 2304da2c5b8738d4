/** How wide the sidebar is drawn; everything beside it is placed by this. The page keeps 320 pixels, or half of a very small window. */
export const giveSidebar = (width: number): void =>
  document.documentElement.style.setProperty('--sbw', `min(${width}px, max(50vw, 100vw - 320px))`);
