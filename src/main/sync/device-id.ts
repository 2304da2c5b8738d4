import { join } from 'node:path';
import { deviceId as keptId, thisMachine } from '../base/device-id.ts';
import { perShell } from '../shell/index.ts';

/**
 * Names this installation to the account's other devices, the same for all its accounts. A copy on another machine is a device of its own:
 * with one id for both, neither would see the other, nor be asked to let it in.
 */
export const deviceId = perShell(({ userData }) => keptId(join(userData, 'sync-device-id'), thisMachine()));
