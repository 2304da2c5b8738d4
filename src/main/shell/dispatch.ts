/** The road of one command from the chrome page to the block that answers it. */
import { isVantleCommand, type VantleCommand } from '../../shared/bridge/vantle-commands.ts';
import { ulog } from '../base/ulog.ts';
import type { ShellWindowContext } from './context.ts';
import { commandBlocks } from './blocks.ts';
import { callerOriginFor, isLocalOnlyCommand } from './gate.ts';

export async function dispatchCommand(context: ShellWindowContext, name: unknown, args: unknown): Promise<unknown> {
  const command = String(name ?? '');
  if (!isVantleCommand(command)) {
    ulog(
      'chrome',
      `refused unknown vantle command ${command.slice(0, 100)}`,
      { event: 'vantle-invoke-refused', command: command.slice(0, 100) },
      'warn',
    );
    return null;
  }
  return onInvoke(context, command, args);
}

async function onInvoke(context: ShellWindowContext, command: VantleCommand, args: unknown): Promise<unknown> {
  if (isLocalOnlyCommand(command) && callerOriginFor(context.shellUrl()) !== 'local') {
    ulog(
      'chrome',
      `refused ${command} from a non-local sidebar document`,
      { event: 'vantle-invoke-remote-refused', command },
      'warn',
    );
    return null;
  }
  const refusal = context.commandLimits.refuse(command);
  if (refusal) {
    const { limit, windowMs } = refusal;
    ulog(
      'chrome',
      `rate-limited ${command} (${limit}/${windowMs}ms)`,
      { event: 'vantle-invoke-rate-limited', command, limit },
      'warn',
    );
    return refusal;
  }
  for (const block of commandBlocks) {
    const answer = await block(context, command, args);
    if (answer !== undefined) return answer;
  }
  return null;
}
