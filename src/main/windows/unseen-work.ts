/**
 * Asks before the last window closes on a desktop without a tray icon, if that ends background work. The browser neither stops it unasked
 * nor keeps running where nobody can see it.
 */
import type { Window } from '../../platform/index.ts';
import { isBackgroundActive } from '../background/index.ts';
import type { Identity } from '../identities/index.ts';
import { perShell, type Shell, type ShellWindowContext } from '../shell/index.ts';

const MOST_NAMES = 6;
const LONGEST_NAME = 70;

/** `isAgreed`: the work may end with the windows that are closing now. `last`: the account whose window closed last. */
const questions = perShell(() => ({ isOpen: false, isAgreed: false, last: null as Identity | null }));

/** Asks in the last window, which is about to close. */
export async function mayEndWork(shell: Shell, window: Window): Promise<boolean> {
  const asked = questions.of(shell);
  const works = unseenWork(shell, shell.contextOf(window)?.identity ?? null);
  if (works.length === 0) return true;
  if (asked.isOpen) return false;
  asked.isOpen = true;
  asked.isAgreed = await ask(shell, works, window);
  asked.isOpen = false;
  return asked.isAgreed;
}

/**
 * Called whenever the last window has closed. If that was no browser window, nobody has been asked yet: a terminal, or a window that closed
 * together with another one.
 */
export async function mayEndUnseen(shell: Shell, reopen: () => Promise<unknown>): Promise<boolean> {
  const asked = questions.of(shell);
  if (asked.isOpen) return false; // the last window was the question
  const works = asked.isAgreed ? [] : unseenWork(shell, asked.last);
  if (works.length === 0) return true;
  asked.isOpen = true;
  asked.isAgreed = await ask(shell, works, null);
  if (!asked.isAgreed) await reopen();
  asked.isOpen = false;
  return false; // the question is closing, which leads here again
}

export function forgetAgreement({ shell }: ShellWindowContext): void {
  questions.of(shell).isAgreed = false;
}

export function noteLast({ shell, identity }: ShellWindowContext): void {
  questions.of(shell).last = identity.kind === 'private' ? null : identity;
}

function unseenWork(shell: Shell, identity: Identity | null): string[] {
  if (isBackgroundActive(shell)) return [];
  const works: string[] = [];
  shell.eachCapability((capability) => works.push(...(capability.worksUnseen?.(shell, identity) ?? [])));
  return [...new Set(works)];
}

async function ask({ platform }: Shell, works: string[], parent: Window | null): Promise<boolean> {
  const names = works.slice(0, MOST_NAMES).map(shorten);
  if (works.length > MOST_NAMES) names.push(`${works.length - MOST_NAMES} more`);
  const answer = await platform.dialogs
    .messageBox({
      type: 'warning',
      message: 'Close the browser?',
      detail: ['This is still running and will stop:', ...names.map((name) => `• ${name}`)].join('\n'),
      buttons: ['Keep open', 'Close'],
      defaultId: 0,
      cancelId: 0,
      parent,
    })
    .catch(() => 0); // the window has closed
  return answer === 1;
}

function shorten(name: string): string {
  const line = name.replace(/\s+/g, ' ').trim();
  return line.length > LONGEST_NAME ? `${line.slice(0, LONGEST_NAME - 1)}…` : line;
}
