/** Pages that want a security key, for which the engine has a dialog over the whole window. */
import { USE_SECURITY_KEY } from '../../shared/page-questions.ts';
import type { PageChannels } from './channels.ts';

export function serveSecurityKeys(channels: PageChannels): void {
  channels.handle(USE_SECURITY_KEY, { pages: 'all', pressed: true }, ({ contents }) => contents.takePress());
}
