/** Listed threats. Without a list provider no address is blocked, so there is nothing to warn of and nothing to report. */
import type { CommandBlock } from './block.ts';

export const threatCommands: CommandBlock = ({ isPrivate }, command) => {
  switch (command) {
    case 'threat-policy': return { rules: [], status: 'unconfigured' };
    case 'threat-warning': return { blocked: false, verdict: null };
    case 'threat-report-dismiss': return { ok: false };
    case 'threat-report-mistake': return isPrivate ? { ok: false, reason: 'restricted' } : { ok: false };
    default: return undefined;
  }
};
