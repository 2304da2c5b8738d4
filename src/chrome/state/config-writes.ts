/**
 * Settings that this window changes at once and then hands to its host, which sends all of them back on "vantle:state". Who presses
 * twice quickly must not see the first state again in between.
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

/** Whether the settings that the host sends back were changed again meanwhile: the newest state is still on its way. */
export const isConfigOutdated = (): boolean => unanswered > 1;
