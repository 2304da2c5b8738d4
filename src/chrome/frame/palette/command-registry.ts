/** The commands that the palette offers. */
import { COMMANDS } from '#commands';
import type { Command } from '../../state/command.ts';

export const commandCatalog: Command[] = COMMANDS.filter(({ palette }) => palette);

/** Titles that start with the query, then those that contain it, then whole keywords, parts of keywords, and each word somewhere. */
export function filterCommands(catalog: Command[], query: string): Command[] {
  const wanted = query.trim().toLowerCase();
  if (!wanted) return catalog;
  const words = wanted.split(/\s+/);
  const rank = ({ label, palette }: Command) => {
    const at = label.toLowerCase().indexOf(wanted);
    if (at >= 0) return at === 0 ? 0 : 1;
    const keywords = palette?.keywords?.toLowerCase() ?? '';
    if (` ${keywords} `.includes(` ${wanted} `)) return 2;
    if (keywords.includes(wanted)) return 3;
    return words.every((word) => `${label} ${keywords}`.toLowerCase().includes(word)) ? 4 : 5;
  };
  return [0, 1, 2, 3, 4].flatMap((wantedRank) => catalog.filter((entry) => rank(entry) === wantedRank));
}
