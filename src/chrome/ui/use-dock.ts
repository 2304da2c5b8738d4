import { useCallback } from 'react';
import { useDispatch, useGetState } from '../state/store-context.ts';
import type { ChromeState, DockSlice } from '../state/types.ts';

type Change = (dock: DockSlice) => Partial<Omit<ChromeState, 'ui'>>;

/**
 * Applies an operation to the newest tabs, apps, and groups. The result is dispatched as a patch, from which closed tabs are remembered.
 */
export function useDock(): (change: Change) => void {
  const dispatch = useDispatch();
  const getState = useGetState();
  return useCallback(
    (change) => {
      const { tabs, apps, groups, activeTabId, activeAppId } = getState();
      dispatch(change({ tabs, apps, groups, activeTabId, activeAppId }));
    },
    [dispatch, getState],
  );
}
