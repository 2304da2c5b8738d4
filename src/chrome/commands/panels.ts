import type { PanelPos } from '../../shared/records.ts';
import { PANELS, panelOf } from '../panels/index.tsx';
import type { Command, CommandContext } from '../state/command.ts';

export const panelCommands: Command[] = PANELS.flatMap(({ kind, title, icon, command }) =>
  command
    ? {
        ...command,
        label: command.label ?? title,
        icon,
        palette: { group: 'Tools', keywords: command.keywords },
        run: (context) => togglePanel(context, kind),
      }
    : [],
);

export function togglePanel({ state, dispatch }: CommandContext, kind: string, at?: PanelPos): void {
  const panel = panelOf(kind);
  if (!panel) return;
  const { places, size, isBrief } = panel;
  const open = { kind, pos: at ?? places[0], size, ...(isBrief && { isBrief }) };
  dispatch({ ui: { panel: state.ui.panel?.kind === kind ? null : open } });
}
