/** Draws the frame around the pages. */
import { createRoot } from 'react-dom/client';
import { App } from './app.tsx';

export const showFrame = (root: HTMLElement): void => createRoot(root).render(<App />);
