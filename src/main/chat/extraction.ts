/**
 * Short excerpts from tabs, for a question about them. The user selects the tabs and gets a token for exactly these pages, which works
 * once. A page that has navigated since then reveals nothing.
 */
import { randomUUID } from 'node:crypto';
import { type Contents, OWN_WORLD } from '../../platform/index.ts';
import type { CommandAnswer } from '../../shared/bridge/vantle-commands.ts';
import {
  type ChatExtractResult,
  MAX_CHAT_EXTRACT_TABS,
  safeChatExtractTargetUrl,
  sanitizeChatExtractText,
} from '../../shared/chat.ts';
import { dockScopeFor } from '../dock/index.ts';
import { fields, perWindow, type ShellWindowContext } from '../shell/index.ts';

/**
 * A token is refused from the moment it is exactly this old.
 */
export const CHAT_EXTRACT_CAPABILITY_TTL_MS = 15_000;
const MAX_CHAT_EXTRACT_TOTAL_CHARS = 900;

type ChatExtractTarget = { tabId: string; groupId: string; webContentsId: number; url: string };
type Entry = { expiresAt: number; targets: ChatExtractTarget[] };

/**
 * Kept per window, so a token from one window is not found in another.
 */
const tokens = perWindow(() => new Map<string, Entry>());

/**
 * Accepts all targets or none: the first one that fails ends the request, and no token is made.
 */
export async function authorizeExtraction(
  context: ShellWindowContext,
  { groupId, targets }: { groupId?: unknown; targets?: unknown },
): Promise<CommandAnswer<'chat-extraction-authorize'>> {
  const isGroup = isId(groupId) && dockScopeFor(context).current.groups.some(({ id }) => id === groupId);
  const isList = Array.isArray(targets) && targets.length > 0 && targets.length <= MAX_CHAT_EXTRACT_TABS;
  if (!isGroup || !isList) return { ok: false, reason: 'invalid-selection' };
  const accepted: ChatExtractTarget[] = [];
  for (const { tabId, url, webContentsId } of targets.map(fields)) {
    // Compares with the targets accepted so far, so a tab named twice fails at its second mention.
    const isNew = isId(tabId) && !accepted.some((target) => target.tabId === tabId);
    const safe = safeChatExtractTargetUrl(url);
    const target = isNew && safe && typeof webContentsId === 'number' && { tabId, groupId, webContentsId, url: safe };
    if (!target || !(await pageOf(context, target))) return { ok: false, reason: 'selection-changed' };
    accepted.push(target);
  }
  const kept = tokens.of(context);
  // Clears out tokens that were never used, since `previewExtraction` only removes the one it is
  // given.
  for (const [token, { expiresAt }] of kept) if (expiresAt <= Date.now()) kept.delete(token);
  const capability = randomUUID();
  kept.set(capability, { expiresAt: Date.now() + CHAT_EXTRACT_CAPABILITY_TTL_MS, targets: accepted });
  return { ok: true, capability };
}

export async function previewExtraction(
  context: ShellWindowContext,
  { capability }: { capability?: unknown },
): Promise<CommandAnswer<'chat-extraction-preview'>> {
  const kept = tokens.of(context);
  const entry = kept.get(String(capability));
  // Deleted before the first `await`, and even if expired, so two simultaneous previews cannot
  // both use it.
  kept.delete(String(capability));
  if (!entry || entry.expiresAt <= Date.now()) return { ok: false, reason: 'invalid-capability' };
  const results: ChatExtractResult[] = [];
  // Read one after another in the order of the selection, which also decides who gets the shared
  // length first.
  for (const target of entry.targets) results.push(await summary(context, target));
  return { ok: true, results: boundChatExtractResults(results) };
}

/**
 * A failed page call becomes a result of its own, so one tab does not spoil the preview of the
 * others.
 */
async function summary(context: ShellWindowContext, target: ChatExtractTarget): Promise<ChatExtractResult> {
  const { tabId } = target;
  const changed = { tabId, status: 'changed', reason: 'guest-changed' } as const;
  const page = await pageOf(context, target);
  if (!page) return changed;
  try {
    const found = await page.call('page-summary', [], { world: OWN_WORLD, gesture: true });
    // The page may have navigated during the call, and the text could then come from another
    // address than the one the user selected.
    if (!(await pageOf(context, target))) return changed;
    const text = sanitizeChatExtractText(found?.text);
    return found && text
      ? { tabId, status: 'included', kind: found.kind, text }
      : { tabId, status: 'unavailable', reason: 'no-safe-summary' };
  } catch {
    // An error from a page that has closed or navigated is reported as a change, not as a failed
    // extraction.
    return (await pageOf(context, target)) ? { tabId, status: 'unavailable', reason: 'extraction-failed' } : changed;
  }
}

/** The page of a tab that is still in the group and still at the exact address the user saw. */
async function pageOf(
  context: ShellWindowContext,
  { tabId, groupId, webContentsId, url }: ChatExtractTarget,
): Promise<Contents | null> {
  const isInDock = dockScopeFor(context).current.tabs.some(
    (tab) => tab.id === tabId && tab.group === groupId && tab.url === url,
  );
  const page = isInDock ? context.ownedGuest(webContentsId, 'chat-extraction') : null;
  // The dock's record alone is not enough: the page itself must report the same address. A failed
  // lookup is caught here instead of ending the whole request.
  return page && (await page.currentUrl().catch(() => '')) === url ? page : null;
}

/** Limits the total length of the extracted texts. */
export function boundChatExtractResults(results: ChatExtractResult[]): ChatExtractResult[] {
  // Earlier results are served first. With texts of 360, 360, 360, and 100 characters, 900 shrinks
  // to 540 and then 180, the third text is cut to 180, and the fourth gets nothing and becomes
  // `unavailable`.
  let room = MAX_CHAT_EXTRACT_TOTAL_CHARS;
  return results.slice(0, MAX_CHAT_EXTRACT_TABS).map((result) => {
    if (result.status !== 'included') return result;
    const text = result.text.slice(0, room);
    room -= text.length;
    return text ? { ...result, text } : { tabId: result.tabId, status: 'unavailable', reason: 'no-safe-summary' };
  });
}

const isId = (value: unknown): value is string => typeof value === 'string' && value.length > 0 && value.length <= 200;
