/** The frame in an ordinary browser page, over made-up tabs: `npx vite src/chrome`, then /dev/. No part of the product. */
import { createRoot } from 'react-dom/client';
import { App } from '../app.tsx';
import { CreateGuest } from '../content/create-guest.ts';
import '../fonts.css';
import '../theme.css';
import { fakeGuest } from './fake-guest.ts';
import { fakeVantle } from './fake-vantle.ts';

globalThis.vantle = fakeVantle(Number(new URLSearchParams(location.search).get('tabs') ?? 12));
createRoot(document.getElementById('root')!).render(
  <CreateGuest value={fakeGuest}>
    <App />
  </CreateGuest>,
);
