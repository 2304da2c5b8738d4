import { useDeferredValue, useMemo, useState } from 'react';
import type { Command } from '../../state/command.ts';
import { pastPages } from '../../state/past-pages.ts';
import { searchProviders } from '../../state/search-providers.ts';
import { useStore } from '../../state/store-context.ts';
import type { ChromeState } from '../../state/types.ts';
import { commandCatalog, filterCommands } from './command-registry.ts';
import { type ActivationTarget, localOmniResults, type OmniResult, pagesWith } from './results.ts';

type Shown = { id: string; title: string; group: string };
export type PaletteRow = Shown &
  ({ kind: 'local'; result: OmniResult } | { kind: 'command'; action: Command } | { kind: 'remote' });

const PAST_LIMIT = 12;

export const rowTarget = (row: PaletteRow): ActivationTarget =>
  row.kind === 'local' ? { kind: 'local', action: row.result.action } : { kind: row.kind };

/** Command rows, created once so that each key renders only what changes. */
const commandRows = new Map(
  commandCatalog.map((action): [Command, PaletteRow] => [
    action,
    {
      kind: 'command',
      id: `command:${action.name}`,
      title: action.label,
      group: action.palette!.group,
      action,
    },
  ]),
);

/** Reads and indexes what the palette searches, so that its first opening doesn't have to. */
export function prepareRows({ tabs, apps }: ChromeState): void {
  localOmniResults('https://', tabs, apps, { history: pagesWith(pastPages.visited(), 'https://', PAST_LIMIT) });
}

const isSearch = (url: string) => searchProviders().some(({ queryUrl }) => url.startsWith(queryUrl));

/** What matches the text: pages and apps first, then commands, then suggestions from a search service. */
export function useRows(text: string, suggestions: string[]): PaletteRow[] {
  const tabs = useStore((state) => state.tabs);
  const apps = useStore((state) => state.apps);
  const offered = useStore((state) => commandCatalog.filter((one) => !one.unless?.(state) && !one.isIdle?.(state)));
  // A page that changes its title while the user types must not slow down typing.
  const settledTabs = useDeferredValue(tabs);
  // Read only once per opening of the palette: the record is long, and every key would read it again.
  const [past] = useState(() => ({ history: pastPages.visited(), recentlyClosed: pastPages.closed() }));
  const known = useMemo((): PaletteRow[] => {
    const local = text.trim()
      ? localOmniResults(text, settledTabs, apps, {
          history: pagesWith(past.history, text, PAST_LIMIT),
          recentlyClosed: past.recentlyClosed.slice(0, PAST_LIMIT),
        })
      : [];
    const pages = local.map((result) => ({
      kind: 'local' as const,
      id: result.id,
      title: result.title,
      group: result.source,
      result,
    }));
    // A command whose name was once searched for by mistake still ranks above that search.
    const [others = [], searches = []] = [false, true].map((wanted) =>
      pages.filter(({ result }) => isSearch(result.url) === wanted),
    );
    return [...others, ...filterCommands(offered, text).map((action) => commandRows.get(action)!), ...searches];
  }, [text, settledTabs, apps, past, offered]);
  return useMemo(
    () => [
      ...known,
      ...suggestions.map((title, index) => ({
        kind: 'remote' as const,
        id: `remote:${index}:${title}`,
        title,
        group: 'Remote suggestion',
      })),
    ],
    [known, suggestions],
  );
}
