/** The frame's settings: how they change, and what they reach. */
import type { ChromeConfig } from '../../shared/records.ts';
import type { Commands } from '../shell/index.ts';
import { changeConfig, type ConfigPatch, windowConfig } from './chrome-config.ts';
import { setTheme } from './theme.ts';

export const configurationCommands: Commands = {
  'set-chrome-config': (context, change) => {
    const before = windowConfig.of(context);
    const { adblock } = changeConfig(context, change);
    const { shell } = context;
    if (adblock !== before.adblock && shell.env.QUIB_ADBLOCK !== '0')
      shell.eachCapability((capability) => capability.adblockChosen?.(adblock, shell));
    return null;
  },
  'toggle-chrome-config': (context, { field }) => {
    changeConfig(context, toggled(windowConfig.of(context), field));
    return null;
  },
  'set-theme': (context, _, theme) => setTheme(context, theme),
};

function toggled({ side, mode, autohide }: ChromeConfig, field: unknown): ConfigPatch {
  switch (field) {
    case 'side':
      return { side: side === 'left' ? 'right' : 'left' };
    case 'mode':
      return { mode: mode === 'min' ? 'full' : 'min' };
    case 'autohide':
      return { autohide: !autohide };
    default:
      return {};
  }
}
