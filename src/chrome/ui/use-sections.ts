import { useMemo } from 'react';
import {
  isSectionCollapsed,
  SECTION_MODE_LABELS,
  SECTION_MODES,
  sectionMode,
  withSectionCollapsed,
  withSectionMode,
} from '../../shared/chrome-config.ts';
import type { ChromeConfig, SectionMode } from '../../shared/records.ts';
import { tell } from '../bridge/vantle.ts';
import { useDispatch, useGetState, useStore } from '../state/store-context.ts';
import type { MenuItem } from './overlay/index.ts';

export const SECTION_MODE_MENU_PREFIX = 'section-mode:';

/** Which sections of the sidebar are collapsed and how they show their members. */
export function useSections() {
  const config = useStore((state) => state.config);
  const dispatch = useDispatch();
  const getState = useGetState();
  const change = useMemo(() => {
    const apply = (next: ChromeConfig) => {
      if (next === getState().config) return;
      dispatch({ config: next });
      tell('set-chrome-config', { collapsedSections: next.collapsedSections, sectionModes: next.sectionModes });
    };
    const setCollapsed = (key: string, collapsed: boolean) =>
      apply(withSectionCollapsed(getState().config, key, collapsed));
    return {
      setCollapsed,
      toggle: (key: string) => setCollapsed(key, !isSectionCollapsed(getState().config, key)),
      setMode: (key: string, mode: SectionMode) => apply(withSectionMode(getState().config, key, mode)),
    };
  }, [dispatch, getState]);
  return {
    ...change,
    config,
    isCollapsed: (key: string) => isSectionCollapsed(config, key),
    modeOf: (key: string) => sectionMode(config, key),
  };
}

export function sectionModeMenuItems(current: SectionMode): MenuItem[] {
  return SECTION_MODES.map((mode) => ({
    id: SECTION_MODE_MENU_PREFIX + mode,
    label: SECTION_MODE_LABELS[mode],
    checked: mode === current,
  }));
}

export function sectionModeFromMenuId(id: string): SectionMode | null {
  if (!id.startsWith(SECTION_MODE_MENU_PREFIX)) return null;
  return SECTION_MODES.find((mode) => id === SECTION_MODE_MENU_PREFIX + mode) ?? null;
}
