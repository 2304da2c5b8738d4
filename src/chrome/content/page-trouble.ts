/** What went wrong with the page of a tab, for the layer that says so and offers the way out. */
import { clearDockFailure, setDockFailure } from './dock-status.ts';

export type Trouble =
  | { kind: 'failed'; url: string; code: number }
  | { kind: 'stopped'; url: string }
  | { kind: 'crashed' }
  | { kind: 'unresponsive' };
type Entry = Trouble & { recover: () => void };

const troubles = new Map<string, Entry>();
const listeners = new Set<() => void>();

export const troubleOf = (tabId: string | null): Entry | null => (tabId !== null && troubles.get(tabId)) || null;

/** Where the tab wanted to go when that failed: what the user sees, and may want to correct. */
export function failedAddress(tabId: string | null): string | null {
  const trouble = troubleOf(tabId);
  return trouble?.kind === 'failed' ? trouble.url : null;
}

export function subscribeTrouble(listener: () => void): () => void {
  listeners.add(listener);
  return () => listeners.delete(listener);
}

export function setTrouble(tabId: string, trouble: Trouble, recover: () => void): void {
  troubles.set(tabId, { ...trouble, recover });
  if (trouble.kind === 'crashed' || trouble.kind === 'failed')
    setDockFailure(tabId, trouble.kind === 'crashed' ? 'renderer' : 'network', recover);
  publish();
}

export function clearTrouble(tabId: string): void {
  clearDockFailure(tabId);
  if (troubles.delete(tabId)) publish();
}

function publish(): void {
  for (const listener of [...listeners]) listener();
}
