export { appMenuItems } from './app-menu.tsx';
export { sectionMenuItems, tabMenuItems } from './tab-menu.tsx';
