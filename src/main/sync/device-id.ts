import { join } from 'node:path';
import { deviceId as keptId, thisMachine } from '../base/device-id.ts';
import { perShell } from '../shell/index.ts';

/**
 * Identifies this installation to the account's other devices, and is the same for all its accounts. A copy on another machine gets its own
 * id: with a shared one, neither would see the other or be asked to let it in.
 */
export const deviceId = perShell(({ userData }) => keptId(join(userData, 'sync-device-id'), thisMachine()));
