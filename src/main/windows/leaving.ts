/**
 * Asks before a window closes with something that the user has typed into its pages. The chrome page asks the pages, and then the user.
 * If no page can have anything to lose, nobody is asked.
 */
import { setTimeout as delay } from 'node:timers/promises';
import { type Contents, isPageGone, OWN_WORLD, type Window } from '../../platform/index.ts';
import type { LeaveWord } from '../../shared/bridge/windows.ts';
import { perShell, type Shell, tell } from '../shell/index.ts';
import { mayEndWork } from './unseen-work.ts';

/** An unresponsive chrome page must not keep its window open. */
const HEARING_MS = 5000;
const SAVING_MS = 2000;

/** Questions to pages whose window is about to close, by number, each with the function that takes the answer. */
const questions = perShell(() => ({ last: 0, open: new Map<number, (word: LeaveWord) => void>() }));

export const answerLeave = (shell: Shell, id: number, word: LeaveWord): void =>
  questions.of(shell).open.get(id)?.(word);

/** Closes a window at the user's request: with its button, a key, or the menu. */
export async function closeWindow(shell: Shell, window: Window): Promise<void> {
  if (hasWork(shell, window) && !(await ask(shell, window))) return;
  const isLast = shell.platform.windows.all().every((one) => one === window);
  if (isLast && !(await mayEndWork(shell, window))) return;
  if (window.destroyed) return;
  await savePages(shell, window);
  if (!window.destroyed) window.close();
}

export const mayQuit = (shell: Shell): Promise<boolean> => mayClose(shell, shell.windows.all());

/** Asks the windows one by one. Stops at the first page that the user wants to keep. */
export async function mayClose(shell: Shell, windows: Window[]): Promise<boolean> {
  for (const window of windows) {
    if (!window.destroyed && hasWork(shell, window) && !(await ask(shell, window))) return false;
  }
  return true;
}

/** Functions that save something from a window's pages before they close. */
export const lastLooks = perShell(() => new Set<(window: Window) => Promise<unknown>>());

/**
 * Saves what the pages contain, and what the chrome page stores with a delay: addresses and titles, the window's layout, the latest visits.
 */
export async function savePages(shell: Shell, window: Window): Promise<void> {
  const { contents } = window;
  if (!contents.url || contents.loading) return; // the page has no document yet
  const looks = [...lastLooks.of(shell)].map((look) => look(window));
  await Promise.race([Promise.allSettled([contents.run('quibSaveNow()'), ...looks]), delay(SAVING_MS)]);
}

/**
 * Whether the page contains something that the user typed. Check this before closing a page unasked. An unresponsive page counts as yes.
 */
export const holdsWork = (page: Contents): Promise<boolean> =>
  Promise.race([
    page.run('quibHoldsWork()', { world: OWN_WORLD }).then(
      (answer) => answer !== false || page.framesMind(),
      (error) => !isPageGone(error),
    ),
    delay(HEARING_MS, true, { ref: false }),
  ]);

const hasWork = ({ platform }: Shell, window: Window): boolean =>
  platform.contents.all().some((page) => page.window === window && page.touched);

function ask(shell: Shell, window: Window): Promise<boolean> {
  const asked = questions.of(shell);
  const id = ++asked.last;
  const { promise, resolve } = Promise.withResolvers<boolean>();
  const late = setTimeout(() => resolve(true), HEARING_MS);
  const stop = window.once('closed', () => resolve(true));
  const wasInFront = window.focused; // by the time it asks, the question has the focus of its document, wherever the window is
  asked.open.set(id, (word) => {
    clearTimeout(late);
    if (word === 'asking' && !wasInFront) window.show();
    if (word === 'stay' || word === 'leave') resolve(word === 'leave');
  });
  tell(window, 'vantle:ask-to-leave', id);
  return promise.finally(() => {
    clearTimeout(late);
    stop();
    asked.open.delete(id);
  });
}
