import { useEffect, useState } from 'react';
import { host } from '#host';
import type { AdblockStats } from '../../shared/records.ts';
import { useStore } from '../state/store-context.ts';

/** How often the numbers are requested: all windows count together, and aren't notified of each other's ads. */
const LOOK_MS = 1000;

/** How much was blocked, kept up to date while it is visible. */
export function useAdblockStats(isSeen = true): AdblockStats | null {
  const isOn = useStore(({ config }) => config.adblock);
  const [stats, setStats] = useState<AdblockStats | null>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the switch changes them at once
  useEffect(() => {
    if (!isSeen) return;
    const look = () => void host.desktop?.ask('adblock-stats').then(setStats);
    look();
    const timer = setInterval(look, LOOK_MS);
    return () => clearInterval(timer);
  }, [isSeen, isOn]);
  return stats;
}
