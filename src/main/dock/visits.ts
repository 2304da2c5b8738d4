/** What a window's page saved last of the browsing history; the engine writes it to the disk up to a minute later. */
import { perWindow, type ShellWindowContext } from '../shell/index.ts';

type Visit = { at: number };

const STORED_AFTER_MS = 120_000;
const visits = perWindow<Visit[]>(() => []);

export function keepVisits(context: ShellWindowContext, changes: Visit[]): void {
  const recent = visits.of(context).filter(({ at }) => at > Date.now() - STORED_AFTER_MS);
  visits.set(context, [...recent, ...changes]);
}

/** For a page that starts anew, which saves them again. */
export const takeVisits = (context: ShellWindowContext): Visit[] => visits.of(context).splice(0);
