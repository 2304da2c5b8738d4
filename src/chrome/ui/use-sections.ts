/*
 * Joins the sidebar's section settings to the store: reading uses the config of the current
 * render, while writing starts from the newest config at the moment of the call. Both the hook's
 * changes and the menu items end in save, which dispatches only the two settings that concern
 * sections.
 */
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
import type { CommandContext } from '../state/command.ts';
import { changeConfig } from '../state/config-writes.ts';
import { useDispatch, useGetState, useStore } from '../state/store-context.ts';
import type { MenuItem } from './overlay/index.ts';

/** Which sections of the sidebar are collapsed and how they show their members. */
export function useSections() {
  const config = useStore((state) => state.config);
  const dispatch = useDispatch();
  const getState = useGetState();
  const change = useMemo(() => {
    const setCollapsed = (key: string, collapsed: boolean) =>
      save({ dispatch, getState }, withSectionCollapsed(getState().config, key, collapsed));
    return {
      setCollapsed,
      // Each key builds on the config that the previous one produced, so many sections collapse
      // with a single dispatch.
      collapse: (keys: string[]) =>
        save(
          { dispatch, getState },
          keys.reduce((config, key) => withSectionCollapsed(config, key, true), getState().config),
        ),
      toggle: (key: string) => setCollapsed(key, !isSectionCollapsed(getState().config, key)),
    };
  }, [dispatch, getState]);
  return {
    ...change,
    config,
    isCollapsed: (key: string) => isSectionCollapsed(config, key),
    modeOf: (key: string) => sectionMode(config, key),
  };
}

function save({ dispatch, getState }: Pick<CommandContext, 'dispatch' | 'getState'>, next: ChromeConfig): void {
  // Compares by identity: a result that is the very object in the store needs no dispatch.
  if (next === getState().config) return;
  const { collapsedSections, sectionModes } = next;
  changeConfig(dispatch, { collapsedSections, sectionModes });
}

export function sectionModeMenuItems(key: string, current: SectionMode): MenuItem[] {
  return SECTION_MODES.map((mode) => ({
    id: `section-mode:${mode}`,
    label: SECTION_MODE_LABELS[mode],
    checked: mode === current,
    // Takes the config when the item is chosen, since it may have changed after the menu was
    // built.
    run: (context) => save(context, withSectionMode(context.state.config, key, mode)),
  }));
}
