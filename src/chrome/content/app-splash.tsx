/*
 * Draws a cover in the app's colors, adds a waiting sign if loading takes long, and fades out once
 * the page is ready. The parent sets `ready` and removes the cover when `onGone` is called.
 */
import { type CSSProperties, useEffect, useLayoutEffect, useRef, useState } from 'react';
import type { DockApp } from '../../shared/records.ts';
import { appTile } from '../ui/app-tile.ts';
import { TileIcon } from '../ui/tile-icon.tsx';
import './app-splash.css';

/**
 * A page that is ready sooner than this never shows the waiting sign.
 */
const WAIT_AFTER_MS = 600;
const FADE_MS = 220;

type AppSplashProps = { app: DockApp; ready: boolean; dark: boolean; onGone(): void };

/** Covers an app's page with the app's name and colors until the page is visible. */
export function AppSplash({ app: { title, icon, startUrl = '', splash }, ready, dark, onGone }: AppSplashProps) {
  const [waiting, setWaiting] = useState(false);
  // Holds the latest callback, so a new `onGone` from the parent doesn't restart the fade timer.
  const gone = useRef(onGone);
  useLayoutEffect(() => {
    gone.current = onGone;
  });
  useEffect(() => {
    const timer = setTimeout(() => setWaiting(true), WAIT_AFTER_MS);
    return () => clearTimeout(timer);
  }, []);
  // Reports back only after the fade. If `ready` is withdrawn or the cover unmounts first, the
  // timer is cancelled.
  useEffect(() => {
    if (!ready) return;
    const timer = setTimeout(() => gone.current(), FADE_MS);
    return () => clearTimeout(timer);
  }, [ready]);
  const colours = dark
    ? { '--cover': splash?.bgDark, '--name': splash?.inkDark, '--wait': splash?.waitDark }
    : { '--cover': splash?.bgLight, '--name': splash?.inkLight, '--wait': splash?.waitLight };
  return (
    <div className={`app-splash ${ready ? 'gone' : ''}`} style={colours as CSSProperties} aria-hidden>
      <div className="app-splash-name">
        <TileIcon icon={icon} tile={appTile(startUrl)} letterSize={44} />
        <span className="cut" dir="auto">
          {title}
        </span>
      </div>
      {waiting && !ready ? <i className="app-splash-wait" /> : null}
    </div>
  );
}
