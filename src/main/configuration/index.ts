/** The frame's settings and its theme. */
import type { Capability } from '../shell/index.ts';
import { applyConfigPatch, windowConfig } from './chrome-config.ts';
import { configurationCommands } from './commands.ts';
import { followTheme, themeState } from './theme.ts';

export { loadConfig, windowConfig } from './chrome-config.ts';

export const configuration: Capability = {
  name: 'configuration',
  commands: configurationCommands,
  windowOpened: followTheme,
  firstPage: (context) => ({ config: applyConfigPatch(windowConfig.of(context), context.view.sidebar ?? {}) }),
  state(context) {
    const sidebar = context.view.sidebar ?? {};
    const rail = context.shell.argv.includes('--open=rail') ? ({ mode: 'min' } as const) : {};
    const config = applyConfigPatch(windowConfig.of(context), { ...sidebar, ...rail });
    windowConfig.set(context, config);
    return { ...themeState(context), config };
  },
};
