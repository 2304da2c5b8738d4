/** How the client looked last time, so that its window does not flash in another theme or size. The client writes that file. */
import { readJson } from '../../main/base/files.ts';
import type { ThemePalette } from '../window-wire.ts';

export type ResolvedTheme = keyof typeof THEME_PALETTES;

const SANS = '-apple-system,Segoe UI,Roboto,sans-serif';
export const THEME_PALETTES = {
  light: {
    bgPrimary: '#ffffff',
    bgPanel: '#fafafa',
    bgSecondary: '#f4f4f5',
    border: '#d4d4d8',
    textPrimary: '#000000',
    textSecondary: '#52525b',
    accent: '#ff5500',
    shadowAlpha: 0.12,
    fontBody: SANS,
  },
  dark: {
    bgPrimary: '#0f1115',
    bgPanel: '#141720',
    bgSecondary: '#1a1d23',
    border: '#2a2d35',
    textPrimary: '#ffffff',
    textSecondary: '#a1a1aa',
    accent: '#ff5500',
    shadowAlpha: 0.55,
    fontBody: SANS,
  },
  'cosmic-latte': {
    bgPrimary: '#fff8e7',
    bgPanel: '#fdf6e3',
    bgSecondary: '#f5edd6',
    border: '#e6dcc0',
    textPrimary: '#3a342a',
    textSecondary: '#6b6354',
    accent: '#ff5500',
    shadowAlpha: 0.12,
    fontBody: "'Cormorant Garamond','EB Garamond',Georgia,serif",
  },
  vim: {
    bgPrimary: '#000000',
    bgPanel: '#050505',
    bgSecondary: '#0a0a0a',
    border: '#0fa83b',
    textPrimary: '#15d34c',
    textSecondary: '#0fa83b',
    accent: '#15d34c',
    shadowAlpha: 0.7,
    fontBody: "'JetBrains Mono','SF Mono',Menlo,Consolas,monospace",
  },
} satisfies Record<string, ThemePalette>;

export const LEAST_ZOOM = -3;
export const MOST_ZOOM = 6;

export const isDark = (theme: ResolvedTheme): boolean => theme === 'dark' || theme === 'vim';

/** `file` belongs to the client; a missing or damaged one counts as empty. "auto" follows the system. */
export function readLooks(file: string): { theme: ResolvedTheme | 'auto'; zoom: number } {
  const { theme, uiZoomLevel: zoom } = readJson(file, (value) => Object(value) as Record<string, unknown>) ?? {};
  return {
    theme: typeof theme === 'string' && Object.hasOwn(THEME_PALETTES, theme) ? (theme as ResolvedTheme) : 'auto',
    zoom: typeof zoom === 'number' && zoom >= LEAST_ZOOM && zoom <= MOST_ZOOM ? zoom : 0,
  };
}

export const zoomFactor = (level: number): number => 1.2 ** level;

/** The next of 60, 70, … 300 percent. A step of less than half a percent is skipped, since it would not be visible. */
export function stepZoomLevel(level: number, direction: 1 | -1): number {
  const now = zoomFactor(level) * 100;
  const buckets = Array.from({ length: 25 }, (_, index) => 60 + index * 10);
  const next =
    direction === 1
      ? (buckets.find((percent) => percent > now + 0.5) ?? 300)
      : (buckets.findLast((percent) => percent < now - 0.5) ?? 60);
  return Math.log(next / 100) / Math.log(1.2);
}

/** Anything but a number means the default size. */
export const clampZoom = (level: unknown): number =>
  Math.min(MOST_ZOOM, Math.max(LEAST_ZOOM, Number.isFinite(Number(level)) ? Number(level) : 0));
