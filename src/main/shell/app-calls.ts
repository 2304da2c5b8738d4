/** How a capability answers the user's own apps, and what they follow. */
import { APP_CALLS, APP_TOPICS } from '../../shared/calls/apps/index.ts';
import type { AnswerOf, NewsOf, TakenBy } from '../../shared/calls/declared.ts';
import { type Caller, type CallerOf, Dispatcher, type Follow } from '../calls/index.ts';
import type { Capability } from './capability.ts';
import type { Shell } from './context.ts';

type Calls = typeof APP_CALLS;
type Topics = typeof APP_TOPICS;

/** If it throws, the call fails with the error's message and `code`. */
export type AppCalls = {
  readonly [Name in keyof Calls]?: (
    caller: CallerOf<Calls[Name]>,
    sent: TakenBy<Calls[Name]>,
    shell: Shell,
  ) => AnswerOf<Calls[Name]> | Promise<AnswerOf<Calls[Name]>>;
};

/**
 * Reports the current state, then every change. The returned function unsubscribes; it is called when the caller is gone, at the latest.
 * `key` is what the caller put after the colon.
 */
export type AppTopics = {
  readonly [Name in keyof Topics]?: (
    caller: CallerOf<Topics[Name]>,
    key: string,
    /** Resolves when the caller has received the update. */
    tell: (news: NewsOf<Topics[Name]>) => unknown,
    shell: Shell,
  ) => void | (() => void);
};

type Given = (caller: Caller, ...more: unknown[]) => unknown;

/** `shell` is a function because the shell is still being created here. It is called on each request. */
export function makeDispatcher(capabilities: readonly Capability[], shell: () => Shell): Dispatcher {
  const answers = collect(capabilities, 'calls');
  const follows = collect(capabilities, 'topics');
  return new Dispatcher({
    calls: APP_CALLS,
    topics: APP_TOPICS,
    answer: (name) => {
      const answer = answers.get(name);
      return answer && ((caller, sent) => answer(caller, sent, shell()));
    },
    follow: (name) => {
      const follow = follows.get(name);
      return follow && ((caller, key, tell) => follow(caller, key, tell, shell()) as ReturnType<Follow>);
    },
    isGranted: (caller, grant) => capabilities.some((one) => one.isGranted?.(caller, grant, shell()) === true),
  });
}

function collect(capabilities: readonly Capability[], kind: 'calls' | 'topics'): Map<string, Given> {
  const all = new Map<string, Given>();
  for (const capability of capabilities) {
    for (const [name, answer] of Object.entries(capability[kind] ?? {})) {
      if (all.has(name)) throw new Error(`"${name}" has two handlers, the second one in ${capability.name}.`);
      all.set(name, answer as Given);
    }
  }
  return all;
}
