/** What the engine defines before the page's first script: who this window is for, and the settings. */
import type { ChromeBoot } from '../../shared/records.ts';
import { DEFAULT_SERVICE_ORIGIN, homeUrl, type Settings, settingsFor } from '../../shared/settings.ts';

declare global {
  var vantleBoot: ChromeBoot | undefined;
}

let fallback: ChromeBoot | undefined;

export function bootRecord(): ChromeBoot {
  return (
    globalThis.vantleBoot ??
    (fallback ??= {
      identity: {},
      partition: '',
      settings: settingsFor(DEFAULT_SERVICE_ORIGIN),
      maxLive: '',
      os: 'linux',
      theme: 'light',
    })
  );
}

export const settings = (): Settings => bootRecord().settings;
export const homePage = (): string => homeUrl(settings());
