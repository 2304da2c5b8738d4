/**
 * Settings that this window changes at once and then hands to the main process, which sends them back. Who presses twice quickly
 * must not see the first state again in between.
 */
import { host } from '#host';
import type { ChromeConfig } from '../../shared/records.ts';

let unanswered = 0;

export function saveConfig(change: Partial<ChromeConfig>): void {
  unanswered++;
  void host.tell('set-chrome-config', change).then(() => {
    unanswered--;
  });
}

/** What comes back now was changed again meanwhile; the newest state is still on its way. */
export const isConfigOutdated = (): boolean => unanswered > 1;
