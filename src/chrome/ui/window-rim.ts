/**
 * The engine (Chromium 156) draws the outermost pixels of the window itself, and a layer that dims the page leaves them as they are. It takes
 * their color from the page's `theme-color`, if that was there from the beginning.
 */
import { useEffect } from 'react';

let dimmed = 0;

/** Gives the window's edge the frame's color; called again after each theme change. */
export function paintRim(): void {
  const rim = document.querySelector<HTMLMetaElement>('meta[name="theme-color"]');
  if (rim) rim.content = mix(colour('--bg'), dimmed > 0 ? colour('--wash') : [0, 0, 0, 0]);
}

export function useDimmedRim(): void {
  useEffect(() => {
    const dim = (by: 1 | -1) => {
      dimmed += by;
      paintRim();
    };
    dim(1);
    return () => dim(-1);
  }, []);
}

/** The red, green, blue, and opacity of one of the theme's colors, as the engine understands it. */
function colour(name: string): number[] {
  const probe = document.createElement('i');
  probe.style.color = `var(${name})`;
  document.body.append(probe);
  const parts = getComputedStyle(probe).color.match(/[\d.]+/g) ?? [];
  probe.remove();
  return parts.map(Number);
}

const mix = (below: number[], [red = 0, green = 0, blue = 0, part = 1]: number[]): string =>
  `rgb(${[red, green, blue].map((over, index) => Math.round((below[index] ?? 0) * (1 - part) + over * part)).join(' ')})`;
