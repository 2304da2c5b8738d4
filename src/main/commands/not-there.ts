/** Answers for what this build does not have. Whoever brings the capability puts its own block before this one. */
import type { VantleCommand } from '../../shared/bridge/vantle-commands.ts';
import type { CommandBlock } from './block.ts';

const refusal = { ok: false, reason: 'unavailable' };

const ANSWERS: Partial<Record<VantleCommand, unknown>> = {
  'list-downloads': [],
  'adblock-stats': { enabled: false, active: false, blocked: 0 },
  'check-for-updates': refusal,
  'sync-set-passphrase': refusal, 'sync-recover-passphrase': refusal, 'sync-destroy-key': refusal,
  'mcp-list': { servers: [] }, 'mcp-remove': refusal,
  'binaries-list': { tools: [] }, 'binaries-install': { ok: false }, 'binaries-delete': { ok: false, error: 'Error: This build has no downloadable tools.' },
};

export const notThere: CommandBlock = (_context, command) => ANSWERS[command];
