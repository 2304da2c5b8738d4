/** Answers for what this build does not have. Whoever brings the capability puts its own block before this one. */
import { commandBlock } from './block.ts';

const refuse = () => ({ ok: false, reason: 'unavailable' }) as const;

export const notThere = commandBlock({
  'list-downloads': () => [],
  'adblock-stats': () => ({ enabled: false, active: false, blocked: 0 }),
  'check-for-updates': refuse,
  'sync-set-passphrase': refuse,
  'sync-recover-passphrase': refuse,
  'sync-destroy-key': refuse,
  'mcp-list': () => ({ servers: [] }),
  'mcp-remove': refuse,
  'binaries-list': () => ({ tools: [] }),
  'binaries-install': () => ({ ok: false }),
  'binaries-delete': () => ({ ok: false, error: 'Error: This build has no downloadable tools.' }),
});
