/** Sets whose service this is, before anything else runs. There is no main process to say so, so the build does. */
import { DEFAULT_SERVICE_ORIGIN, settingsFor } from '../../shared/settings.ts';

globalThis.vantleBoot = {
  identity: {},
  partition: '',
  settings: settingsFor(import.meta.env.VITE_SERVICE_ORIGIN || DEFAULT_SERVICE_ORIGIN),
  maxLive: '',
  os: 'phone',
  theme: matchMedia('(prefers-color-scheme: dark)').matches ? 'dark' : 'light',
};
document.documentElement.dataset.theme = globalThis.vantleBoot.theme;
