/** Handles whatever the chrome page asks: first the rules that are declared for it, then the capability that answers. */
import type { Dialogs } from '../../platform/index.ts';
import { BRIDGE_ROUTES } from '../../shared/bridge/bridge-port-protocol.ts';
import type { AnyRule, Confirmation } from '../../shared/bridge/declared.ts';
import { isVantleCommand, VANTLE_COMMANDS, type VantleCommand } from '../../shared/bridge/vantle-commands.ts';
import { CommandRateLimiter } from '../base/rate-limiter.ts';
import { ulog } from '../base/ulog.ts';
import { fields, type ToConfirm } from './answers.ts';
import type { Capability } from './capability.ts';
import type { Shell, ShellWindowContext } from './context.ts';
import { callerOriginFor, confirmDestructive, type Question } from './gate.ts';
import { perShell, perWindow } from './kept.ts';

type Entry = { rule: AnyRule; confirm?: Confirmation };
type Answer = (context: ShellWindowContext, sent: object, whole: unknown) => unknown;
/**
 * By name, either a function that answers at once or a pair for commands that may need the user's
 * consent: `question` decides what to ask, and `confirmed` does the work. A pair needs a `confirm`
 * in the command's declaration.
 */
type Answers = Map<
  string,
  Answer | { question(context: ShellWindowContext, sent: object): ToConfirm | Promise<ToConfirm>; confirmed: Answer }
>;

const commands = perShell(({ capabilities }) => answersOf(capabilities, 'commands'));
/**
 * Each window has its own limiter, so a busy one can't use up what the others may ask.
 */
const limits = perWindow(() => new CommandRateLimiter());

/** Answers the chrome pages. Each can only act for its own window; any other page gets null. */
export function serveBridge(shell: Shell): void {
  const serve = (route: string, answer: (context: ShellWindowContext, args: unknown[]) => Promise<unknown>) =>
    shell.platform.channels.handle(route, 'chrome', async ({ contents }, ...args) => {
      // A guest can belong to a window without being its chrome page. Comparing the contents keeps
      // guests from acting in the window's name.
      const context = contents.window && shell.contextOf(contents.window);
      return context?.win.contents === contents ? ((await answer(context, args)) ?? null) : null;
    });
  commands.of(shell); // throws on startup if a command has two answers
  serve('vantle:invoke', (context, [name, argument]) => dispatchCommand(context, name, argument));
  const routes = answersOf(shell.capabilities, 'routes');
  // `vantle:invoke` is served above, where the rule depends on the command inside the message;
  // here each route has one rule of its own.
  for (const [route, entry] of Object.entries(BRIDGE_ROUTES))
    if (route !== 'vantle:invoke')
      serve(route, (context, [argument]) => answer(context, route, entry, routes, argument));
}

export async function dispatchCommand(
  context: ShellWindowContext,
  name: unknown,
  argument?: unknown,
): Promise<unknown> {
  const command = String(name ?? '');
  if (isVantleCommand(command))
    return answer(context, command, VANTLE_COMMANDS[command], commands.of(context.shell), argument);
  // The page chooses this text, so its length in the log is limited.
  const shown = command.slice(0, 100);
  warn(`refused unknown vantle command ${shown}`, { event: 'vantle-invoke-refused', command: shown });
  return null;
}

/**
 * Checks in order: the document's origin, the rate, the kind of identity, whether anyone answers,
 * and the user's consent. A request refused for its origin doesn't count towards the rate; one
 * refused later, or declined by the user, does.
 */
async function answer(
  context: ShellWindowContext,
  name: string,
  { rule, confirm }: Entry,
  answers: Answers,
  argument: unknown,
): Promise<unknown> {
  if (!rule.from.hosted && callerOriginFor(context.shellUrl()) !== 'local') {
    warn(`refused ${name} from a non-local sidebar document`, { event: 'vantle-invoke-remote-refused', command: name });
    return null;
  }
  const refusal = limits.of(context).refuse(name, rule.perMinute);
  if (refusal) {
    const { limit, windowMs } = refusal;
    warn(`rate-limited ${name} (${limit}/${windowMs}ms)`, {
      event: 'vantle-invoke-rate-limited',
      command: name,
      limit,
    });
    return refusal;
  }
  const sender = context.identity.kind;
  // Tests with `in`, not by value, so a declared refusal applies even if it is null. Otherwise the
  // reason is built from the kind of identity.
  if (!rule.from[sender]) return 'refused' in rule ? rule.refused : { ok: false, reason: `${sender}-window` };

  const answering = answers.get(name);
  if (!answering) return rule.absent;
  const sent = fields(argument);
  if (typeof answering === 'function') return answering(context, sent, argument);
  // Has three outcomes: an `answer` ends the command without a dialog or `confirmed`, nothing at
  // all goes on to `confirmed` without asking, and anything else is put to the user first.
  const question = await answering.question(context, sent);
  if (question && 'answer' in question) return question.answer;
  if (question && !(await isConfirmed(context, confirm!, question))) {
    warn(`${name} declined at the native confirmation`, { event: 'vantle-destructive-declined', command: name });
    return confirm!.declined;
  }
  return answering.confirmed(context, sent, argument);
}

/** How a dialog appears on its window, and a signal that closes it. */
export type Asked = Pick<Parameters<Dialogs['messageBox']>[0], 'manner' | 'signal'>;

/** Asks the user in a native dialog on the window. */
export const isConfirmed = (
  { shell: { platform }, win }: ShellWindowContext,
  confirm: Question,
  { names, ...asked }: { names?: string | undefined } & Asked = {},
) =>
  confirmDestructive(
    confirm,
    (box) => platform.dialogs.messageBox({ ...box, parent: win.destroyed ? null : win, ...asked }),
    names,
  );

/**
 * Collects the handlers of all capabilities under their names. A duplicate throws instead of
 * letting list order decide silently who answers; capabilities without this kind add nothing.
 */
function answersOf(capabilities: readonly Capability[], kind: 'commands' | 'routes'): Answers {
  const all: Answers = new Map();
  for (const capability of capabilities) {
    for (const [name, answer] of Object.entries(capability[kind] ?? {})) {
      if (all.has(name)) throw new Error(`"${name}" has two handlers, the second one in ${capability.name}.`);
      all.set(name, answer as Answer);
    }
  }
  return all;
}

const warn = (text: string, more: { event: string; command: VantleCommand | string; limit?: number }) =>
  ulog('chrome', text, more, 'warn');
