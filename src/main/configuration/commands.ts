/** The frame's settings: how they change, and what they reach. */
import type { ChromeConfig } from '../../shared/records.ts';
import { writeJsonAtomic } from '../base/files.ts';
import type { Commands, Shell } from '../shell/index.ts';
import {
  changeConfig,
  configPath,
  type ConfigPatch,
  loadConfig,
  shareAdblockChoice,
  windowConfig,
} from './chrome-config.ts';
import { setTheme } from './theme.ts';

export const configurationCommands: Commands = {
  'set-chrome-config': (context, change) => {
    const before = windowConfig.of(context);
    const next = changeConfig(context, change);
    if (next.adblock !== before.adblock) applyAdblockChoice(context.shell, next.adblock);
    return next;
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

/** One choice for the whole process, whichever window it was made in. The default identity's file holds it. */
function applyAdblockChoice(shell: Shell, on: boolean): void {
  if (shell.env.QUIB_ADBLOCK === '0') return;
  shell.eachCapability((capability) => capability.adblockChosen?.(on, shell));
  shareAdblockChoice(shell, on);
  const config = loadConfig(shell);
  if (config.adblock === on) return;
  try {
    writeJsonAtomic(configPath(shell), { ...config, adblock: on });
  } catch {
    /* the choice holds until the browser closes */
  }
}
