/** The blocks in the order in which they are asked: the first answer counts. */
import { downloadCommands } from '../downloads/index.ts';
import { accountCommands } from '../accounts/commands.ts';
import type { CommandBlock } from './block.ts';
import { closedWindowCommands } from '../windows/closed-window-commands.ts';
import { configurationCommands } from '../configuration/commands.ts';
import { identityGate } from './identity-gate.ts';
import { menuCommands } from '../menu/commands.ts';
import { notThere } from './not-there.ts';
import { noticeCommands } from '../notices/commands.ts';
import { promptCommands } from '../permissions/commands.ts';
import { ready } from './ready.ts';
import { sessionCommands } from '../dock/commands.ts';
import { siteCommands } from '../sites/commands.ts';
import { threatCommands } from './threats.ts';
import { transferCommands } from '../dock/show-tab-in-window.ts';
import { windowCommands } from '../windows/commands.ts';

export const commandBlocks: readonly CommandBlock[] = [
  ready,
  accountCommands,
  identityGate, // everything below it may rely on the window's identity being allowed to ask
  windowCommands,
  promptCommands,
  threatCommands,
  noticeCommands,
  downloadCommands,
  sessionCommands,
  menuCommands,
  transferCommands,
  closedWindowCommands,
  siteCommands,
  configurationCommands,
  notThere,
];
