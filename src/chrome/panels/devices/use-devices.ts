import { useCallback, useEffect, useState } from 'react';
import type { DeviceList, DeviceSnapshot, DeviceTab } from '../../../shared/bridge/sync.ts';
import { ask } from '../../host/vantle.ts';

/**
 * How often the list is requested while the panel is open. What devices report arrives immediately; the rest, such as a device going
 * offline, only shows up this way.
 */
const REFRESH_MS = 15_000;
const NONE: DeviceList = { sessions: [], selfId: null, enabled: false };

/** The user's devices; null until the first answer. */
export function useDevices(): { list: DeviceList | null; refresh(): Promise<void> } {
  const [list, setList] = useState<DeviceList | null>(null);
  const refresh = useCallback(async () => setList((await ask('sessions-list')) ?? NONE), []);
  useNews(null, refresh);
  return { list, refresh };
}

/** A device's open tabs, in its order, kept up to date. Null until the first ones arrive. */
export function useDeviceTabs(sessionId: string): { tabs: DeviceTab[] | null; error: string } {
  const [shown, setShown] = useState<{ tabs: DeviceTab[] | null; error: string }>({ tabs: null, error: '' });
  const [load] = useState(() => followTabs(sessionId, setShown));
  useNews(sessionId, load);
  return shown;
}

/** Thousands of tabs arrive in parts, and later only the changes, so that the window never freezes. */
function followTabs(sessionId: string, show: (now: { tabs: DeviceTab[]; error: string }) => void): () => Promise<void> {
  const known = new Map<string, DeviceTab>();
  let apps: DeviceSnapshot['apps'] = [];
  let since = 0;
  let isAsking = false;
  let isWanted = false;
  return async () => {
    isWanted = true;
    if (isAsking) return;
    isAsking = true;
    while (isWanted) {
      isWanted = false;
      const answer = await ask('sessions-snapshot', { sessionId, since });
      if (!answer || 'ok' in answer) {
        show({ tabs: inOrder(known, apps), error: 'This device’s tabs could not be loaded.' });
        break;
      }
      if (answer.whole) known.clear();
      for (const id of answer.gone) known.delete(id);
      for (const tab of answer.tabs) known.set(tab.id, tab);
      const isFirst = since === 0;
      since = answer.version;
      isWanted ||= answer.more;
      apps = answer.apps;
      if (isFirst || !answer.more) show({ tabs: inOrder(known, apps), error: answer.error ?? '' });
    }
    isAsking = false;
  };
}

/** As in that device's sidebar. `apps` contains its apps, its groups, and the list of ungrouped tabs, in order. */
export function inOrder(tabs: Map<string, DeviceTab>, apps: DeviceSnapshot['apps']): DeviceTab[] {
  const places = new Map(apps.map(({ id }, place) => [id, place]));
  const placeOf = ({ app }: DeviceTab) => places.get(app) ?? apps.length;
  return [...tabs.values()].sort((a, b) => placeOf(a) - placeOf(b) || a.order - b.order);
}

function useNews(sessionId: string | null, load: () => Promise<void>): void {
  useEffect(() => {
    void load();
    const timer = setInterval(load, REFRESH_MS);
    const stop = vantle.onSessionsChanged?.((change) => {
      if (change.sessionId === sessionId) void load();
    });
    return () => {
      clearInterval(timer);
      stop?.();
    };
  }, [sessionId, load]);
}
