/** The colors that cover an app while its page loads: the app's own, adjusted to be readable in both themes. */
import type { SplashColors } from '../../shared/records.ts';
import { WINDOW_COLOR } from '../../shared/window-color.ts';

const INK_ON_LIGHT = '#0b0a0d';
const INK_ON_DARK = '#ffffff';
const ORANGE = '#ff5500';
/** The minimum contrast for using an app's own text color, and the orange of the loading bar. */
const INK_FLOOR = 4.5;
const HAIRLINE_FLOOR = 3;
const TONE_MAP_MIX = 0.78;

export type AppColors = Partial<
  Record<
    | 'backgroundColor'
    | 'backgroundColorDark'
    | 'themeColor'
    | 'themeColorDark'
    | 'foregroundColor'
    | 'foregroundColorDark',
    string
  >
>;

export function resolveSplash(colors: AppColors): SplashColors {
  const [bgLight, bgDark] = bothBackgrounds(
    normalizeHex(colors.backgroundColor),
    normalizeHex(colors.backgroundColorDark),
  ) ??
    bothBackgrounds(normalizeHex(colors.themeColor), normalizeHex(colors.themeColorDark)) ?? [
      WINDOW_COLOR.light,
      WINDOW_COLOR.dark,
    ];
  const inkLight = floorInk(colors.foregroundColor, bgLight);
  const inkDark = floorInk(colors.foregroundColorDark, bgDark);
  return {
    bgLight,
    bgDark,
    inkLight,
    inkDark,
    waitLight: hairline(bgLight, inkLight),
    waitDark: hairline(bgDark, inkDark),
  };
}

function bothBackgrounds(light: string | null, dark: string | null): [string, string] | null {
  if (light) return [light, dark ?? toneMap(light, 'dark')];
  return dark ? [toneMap(dark, 'light'), dark] : null;
}

/** Lowercase "#rrggbb" for a hex color with 3 or 6 digits or an opaque "rgb()"; null for everything else. */
export function normalizeHex(text: string | undefined): string | null {
  const value = text?.trim() ?? '';
  if (/^#[0-9a-f]{6}$/i.test(value)) return value.toLowerCase();
  if (/^#[0-9a-f]{3}$/i.test(value)) return value.toLowerCase().replace(/[0-9a-f]/g, '$&$&');
  const [, red, green, blue, alpha] =
    /^rgba?\(\s*([\d.]+)[\s,]+([\d.]+)[\s,]+([\d.]+)\s*(?:[,/]\s*([\d.]+)\s*)?\)$/i.exec(value) ?? [];
  const channels = [red, green, blue].map(Number);
  if (channels.some(Number.isNaN) || (alpha !== undefined && !(Number(alpha) >= 1))) return null;
  return toHex(channels);
}

export function contrastRatio(a: string, b: string): number {
  const [darker, lighter] = [relativeLuminance(a), relativeLuminance(b)].sort((x, y) => x - y) as [number, number];
  return (lighter + 0.05) / (darker + 0.05);
}

export function relativeLuminance(color: string): number {
  const [red, green, blue] = channelsOf(color).map((channel) => {
    const value = channel / 255;
    return value <= 0.03928 ? value / 12.92 : ((value + 0.055) / 1.055) ** 2.4;
  }) as [number, number, number];
  return 0.2126 * red + 0.7152 * green + 0.0722 * blue;
}

export function readableInk(background: string): string {
  return contrastRatio(background, INK_ON_LIGHT) >= contrastRatio(background, INK_ON_DARK) ? INK_ON_LIGHT : INK_ON_DARK;
}

export function floorInk(authored: string | undefined, background: string): string {
  const ink = normalizeHex(authored);
  return ink && contrastRatio(ink, background) >= INK_FLOOR ? ink : readableInk(background);
}

/** Adapts a color from one theme to the other: keeps its hue and moves it most of the way to black or white. */
export function toneMap(color: string, toward: 'dark' | 'light'): string {
  const target = toward === 'dark' ? 0 : 255;
  return toHex(channelsOf(color).map((channel) => channel + (target - channel) * TONE_MAP_MIX));
}

export function hairline(background: string, ink: string): string {
  return contrastRatio(background, ORANGE) >= HAIRLINE_FLOOR ? ORANGE : ink;
}

const channelsOf = (color: string): number[] =>
  [1, 3, 5].map((start) => Number.parseInt(color.slice(start, start + 2), 16));
const toHex = (channels: number[]): string =>
  `#${channels
    .map((channel) =>
      Math.min(255, Math.max(0, Math.round(channel)))
        .toString(16)
        .padStart(2, '0'),
    )
    .join('')}`;
