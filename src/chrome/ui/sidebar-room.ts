/** How wide the sidebar is drawn; everything beside it is placed by this. In a small window at least half is the page's. */
export const giveSidebar = (width: number): void => document.documentElement.style.setProperty('--sbw', `min(${width}px, 50vw)`);
