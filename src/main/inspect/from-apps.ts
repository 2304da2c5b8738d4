/**
 * Asks the user before their apps and devices can inspect open pages, which could be a bank's. The permission lasts until the browser
 * quits.
 */
import { inspectCalls } from '../../shared/calls/apps/inspect.ts';
import { isServiceOrigin } from '../../shared/settings.ts';
import { asksUntil, type Caller } from '../calls/index.ts';
import { type AppCalls, perShell, type Shell } from '../shell/index.ts';
import type { InspectHost } from './host.ts';

/** Each app's answer, or null if the page that asked was gone before it came. */
const allowed = perShell(() => new Map<string, Promise<boolean | null>>());

export function answersFor(hostOf: (shell: Shell) => InspectHost): AppCalls {
  const answer = (name: string) => async (caller: Caller, payload: unknown, shell: Shell) => {
    if (!isServiceOrigin(caller.origin, shell.settings) || !(await isAllowed(shell, caller)))
      throw new Error(`NativeUnavailable: ${name} (origin not permitted)`);
    return hostOf(shell).dispatch(name, payload, null);
  };
  return Object.fromEntries(Object.keys(inspectCalls).map((name) => [name, answer(name)])) as AppCalls;
}

/** One prompt per app, however often it asks. If the page that asked is gone, the next one asks again. */
async function isAllowed(shell: Shell, caller: Caller): Promise<boolean> {
  const { origin } = caller;
  const gone = asksUntil(caller);
  const known = allowed.of(shell);
  for (let asked = known.get(origin); asked; asked = known.get(origin)) {
    const answer = await asked;
    if (answer !== null) return answer;
  }
  if (gone.aborted) return false;
  const asked = shell.platform.dialogs
    .messageBox({
      type: 'warning',
      title: 'Inspect open pages',
      message: `${new URL(origin).host} wants to inspect your open pages`,
      detail: 'It could read and change what they show, even where you are signed in.',
      buttons: ['No', 'Allow until I quit'],
      defaultId: 0,
      cancelId: 0,
      parent: caller.kind === 'page' ? caller.page.window : null,
      manner: 'beside',
      signal: gone,
    })
    .then((button) => (gone.aborted ? null : button === 1));
  known.set(origin, asked);
  let answer: boolean | null = null;
  try {
    answer = await asked;
  } finally {
    if (answer === null) known.delete(origin);
  }
  return answer === true;
}
