/**
 * Settings that this window changes at once and then passes to its host, which sends all of them back with "vantle:state". If someone
 * clicks twice quickly, the first state must not reappear in between.
 */
import { host } from '#host';
import type { ChromeConfig } from '../../shared/records.ts';
import type { Dispatch } from './types.ts';

let unanswered = 0;

export function changeConfig(dispatch: Dispatch, change: Partial<ChromeConfig>): void {
  dispatch(({ config }) => ({ config: { ...config, ...change } }));
  unanswered++;
  void host.tell('set-chrome-config', change).then(() => {
    unanswered--;
  });
}

/** Whether the settings were changed again since those that the host is sending back: the newest are still on their way. */
export const isConfigOutdated = (): boolean => unanswered > 1;
