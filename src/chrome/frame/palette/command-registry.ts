/** The commands that the palette offers. */
import { COMMANDS } from '#commands';
import type { Command } from '../../state/command.ts';

export const commandCatalog: Command[] = COMMANDS.filter(({ palette }) => palette);

/** Titles that begin with the query, then those that contain it, then matches of the further words. */
export function filterCommands(catalog: Command[], query: string): Command[] {
  const wanted = query.trim().toLowerCase();
  if (!wanted) return catalog;
  const rank = ({ label, palette }: Command) => {
    const at = label.toLowerCase().indexOf(wanted);
    if (at >= 0) return at === 0 ? 0 : 1;
    return palette?.keywords?.toLowerCase().includes(wanted) ? 2 : 3;
  };
  return [0, 1, 2].flatMap((wantedRank) => catalog.filter((entry) => rank(entry) === wantedRank));
}
