import { type CSSProperties, createContext, type ReactNode, useContext } from 'react';

export type SurfaceKind = 'menu' | 'tooltip' | 'popover' | 'sheet' | 'dialog';
export type OverlayStyle = Record<SurfaceKind, CSSProperties>;

const raised: CSSProperties = {
  background: 'var(--raise)',
  color: 'var(--fg)',
  border: '1px solid var(--line)',
  borderRadius: 0,
  boxShadow: 'var(--shadow)',
  fontFamily: 'inherit',
};

export const VANTLE_OVERLAY: OverlayStyle = {
  menu: raised,
  tooltip: raised,
  popover: raised,
  sheet: raised,
  dialog: raised,
};

const StyleContext = createContext(VANTLE_OVERLAY);

export function OverlayProvider({ value, children }: { value: OverlayStyle; children: ReactNode }) {
  return <StyleContext value={value}>{children}</StyleContext>;
}

export const useSurfaceStyle = (kind: SurfaceKind): CSSProperties => useContext(StyleContext)[kind];
