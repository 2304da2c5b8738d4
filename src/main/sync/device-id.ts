import { join } from 'node:path';
import { deviceId as keptId } from '../base/device-id.ts';
import { perShell } from '../shell/index.ts';

/** Names this installation to the account's other devices, the same for all its accounts. */
export const deviceId = perShell(({ userData }) => keptId(join(userData, 'sync-device-id')));
