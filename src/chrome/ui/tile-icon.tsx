import { type ReactNode, useEffect, useState } from 'react';
import { host } from '#host';
import { BRAND_ICON } from '../../shared/brand-icon.ts';
import { badgeText, cachedIcon, fetchIcon, needsProxy, rememberedIcon, type Tile } from './app-tile.ts';

/**
 * What to draw for a site's icon. Images from the web always go through the main process: the engine keeps this page from loading them, and
 * the page's own request wouldn't belong to the tab's identity. A phone has only one identity, and loads icons itself.
 */
export function useAppIcon(icon?: string, site?: string): string | undefined {
  const proxied = !!host.desktop && !!icon && needsProxy(icon);
  const [loaded, setLoaded] = useState<{ icon: string; data: string | null } | null>(null);
  useEffect(() => {
    if (!proxied || cachedIcon(icon)) return;
    let shown = true;
    void fetchIcon(icon, site).then((data) => {
      if (shown) setLoaded({ icon, data });
    });
    return () => {
      shown = false;
    };
  }, [icon, proxied, site]);
  if (!icon) return undefined;
  if (!proxied) return icon;
  return (cachedIcon(icon) ?? (loaded?.icon === icon ? loaded.data : null)) || rememberedIcon(icon);
}

type TileIconProps = {
  icon?: string;
  /** Shown if there is no such icon. */
  spare?: string | undefined;
  tile: Tile;
  letterSize?: number;
  className?: string;
  children?: ReactNode;
};

export function TileIcon({ icon: wanted, spare, tile, letterSize = 18, className = '', children }: TileIconProps) {
  const [broken, setBroken] = useState<string[]>([]);
  const own = useAppIcon(wanted, tile.site);
  const isMissing = !wanted || (own ? broken.includes(own) : cachedIcon(wanted) === null);
  const other = useAppIcon(isMissing ? spare : undefined, tile.site);
  const [icon, source] = isMissing ? [spare, other] : [wanted, own];
  const shown = source && !broken.includes(source) ? source : tile.brand ? BRAND_ICON : null;
  return (
    <span className={`tile-icon ${className}`} style={shown ? undefined : { background: tile.color }}>
      {shown ? (
        <span className="tile-art">
          <img
            src={shown}
            alt=""
            draggable={false}
            decoding="async"
            data-icon={source === shown && source !== icon ? icon : undefined}
            onError={() => setBroken([...broken, shown])}
          />
        </span>
      ) : (
        <span className="tile-letter" style={{ fontSize: letterSize }} data-letter={tile.letter} />
      )}
      {children}
    </span>
  );
}

/** The marks in the corners of an app's tile. */
export const TileMarks = ({ badge, asleep }: { badge: number; asleep: boolean }) => (
  <>
    {badge > 0 ? (
      <span className="badge" aria-hidden>
        {badgeText(badge)}
      </span>
    ) : null}
    {asleep ? (
      <span className="asleep" aria-hidden>
        z
      </span>
    ) : null}
  </>
);
