/** Draws the frame around the pages. */
import { createRoot } from 'react-dom/client';
import { App } from './app.tsx';
import { knownIcons } from './state/last-picture.ts';
import { rememberIcons } from './ui/app-tile.ts';

export function showFrame(root: HTMLElement): void {
  rememberIcons(knownIcons());
  createRoot(root).render(<App />);
}
