/** Listed threats. Without a list provider no address is blocked, so there is nothing to warn of and nothing to report. */
import { commandBlock } from './block.ts';

export const threatCommands = commandBlock({
  'threat-policy': () => ({ rules: [], status: 'unconfigured' }),
  'threat-warning': () => ({ blocked: false, verdict: null }),
  'threat-report-dismiss': () => ({ ok: false }),
  'threat-report-mistake': ({ isPrivate }) => (isPrivate ? { ok: false, reason: 'restricted' } : { ok: false }),
});
