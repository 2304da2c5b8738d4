/**
 * Keeps an app's tab in the app. Links that lead out of the app's part of the web open in a new tab, and the app stays where it was.
 * Signing in is the exception, because it has to happen in the app's own tab.
 */
import type { DockApp } from '../../shared/records.ts';
import { isAuthPopup, navigationLeavesApp } from '../../shared/web-address.ts';
import { settings } from '../state/boot-record.ts';

export const SCOPE_LEAVE_GRACE_MS = 2000;
export const REDIRECT_LOOP_MS = 5000;

export type ScopeLeaveGuard = { spawnedUrl: string | null; spawnedAt: number };
export type NavPolicyState = {
  lastInScope: string;
  guard: ScopeLeaveGuard;
  lastSpawn?: { from: string; to: string; at: number };
};
export type NavDecision =
  { kind: 'ignore' } | { kind: 'patch'; url: string } | { kind: 'spawn-and-restore'; url: string; restore: string };

export const newScopeLeaveGuard = (): ScopeLeaveGuard => ({ spawnedUrl: null, spawnedAt: 0 });
export const newNavPolicyState = (url: string): NavPolicyState => ({ lastInScope: url, guard: newScopeLeaveGuard() });

type Arrival = { app: DockApp | undefined; url: string; now: number; state: NavPolicyState; mainFrame: boolean };

export const leavesApp = ({ scope }: DockApp, url: string): boolean =>
  navigationLeavesApp(url, scope) && !isAuthPopup(url, settings());

/** Decides how to handle a navigation. `state` belongs to the tab and is updated here. */
export function decideNav({ app, url, now, state, mainFrame }: Arrival): NavDecision {
  if (!mainFrame) return { kind: 'ignore' };
  const leaves = !!app && leavesApp(app, url);
  const mayOpen = shouldSpawnScopeLeave({ guard: state.guard, url, leaves, now });
  if (!leaves) {
    state.lastInScope = url; // a tab may become an app while it shows this page
    return { kind: 'patch', url };
  }
  if (!mayOpen) return { kind: 'ignore' };

  const restore = state.lastInScope || app.startUrl;
  if (!restore) return { kind: 'patch', url };
  const { lastSpawn } = state;
  // Otherwise, a page that immediately redirects out of the app would open tabs endlessly.
  const isLoop = lastSpawn?.from === restore && lastSpawn.to === url && now - lastSpawn.at < REDIRECT_LOOP_MS;
  state.lastSpawn = { from: restore, to: url, at: now };
  return isLoop ? { kind: 'patch', url } : { kind: 'spawn-and-restore', url, restore };
}

/** Whether to open a tab for an address outside the app. A chain of redirects opens only one tab. */
export function shouldSpawnScopeLeave({
  guard,
  url,
  leaves,
  now,
  graceMs = SCOPE_LEAVE_GRACE_MS,
}: {
  guard: ScopeLeaveGuard;
  url: string;
  leaves: boolean;
  now: number;
  graceMs?: number;
}): boolean {
  if (!leaves) {
    Object.assign(guard, newScopeLeaveGuard());
    return false;
  }
  if (guard.spawnedUrl !== null && now - guard.spawnedAt < graceMs) return false;
  Object.assign(guard, { spawnedUrl: url, spawnedAt: now });
  return true;
}
