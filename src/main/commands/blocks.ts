/** The blocks in the order in which they are asked: the first answer counts. */
import { downloadCommands } from '../downloads/index.ts';
import { accountCommands } from './accounts.ts';
import type { CommandBlock } from './block.ts';
import { closedWindowCommands } from './closed-windows.ts';
import { configurationCommands } from './configuration.ts';
import { identityGate } from './identity-gate.ts';
import { menuCommands } from './menu.ts';
import { notThere } from './not-there.ts';
import { noticeCommands } from './notices.ts';
import { promptCommands } from './prompts.ts';
import { ready } from './ready.ts';
import { sessionCommands } from './session.ts';
import { siteCommands } from './sites.ts';
import { threatCommands } from './threats.ts';
import { transferCommands } from './transfer.ts';
import { windowCommands } from './window.ts';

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
