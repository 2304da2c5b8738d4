/** Every call and every topic for the user's own apps, a file for each subject. */

import { alerts } from './alerts.ts';
import { browseCalls } from './browse.ts';
import { browser } from './browser.ts';
import { desktop, desktopTopics } from './desktop.ts';
import { fs } from './fs.ts';
import { inspectCalls } from './inspect.ts';
import { mcp } from './mcp.ts';
import { permissions } from './permissions.ts';
import { processCalls, processTopics } from './process.ts';
import { proxyCalls } from './proxy.ts';
import { publishCalls } from './publish.ts';
import { push } from './push.ts';
import { quibnet } from './quibnet.ts';
import { sandbox } from './sandbox.ts';
import { secrets } from './secrets.ts';
import { netCalls, netTopics, serveCalls } from './serving.ts';
import { taskCalls, taskTopics } from './tasks.ts';
import { terminal } from './terminal.ts';
import { webauthn } from './webauthn.ts';
import { windowCalls } from './window.ts';
import { workerCalls } from './workers.ts';

export const APP_CALLS = {
  ...webauthn,
  ...permissions,
  ...fs,
  ...secrets,
  ...processCalls,
  ...terminal,
  ...sandbox,
  ...desktop,
  ...alerts,
  ...push,
  ...browser,
  ...windowCalls,
  ...inspectCalls,
  ...serveCalls,
  ...netCalls,
  ...workerCalls,
  ...browseCalls,
  ...mcp,
  ...publishCalls,
  ...taskCalls,
  ...quibnet,
  ...proxyCalls,
} as const;
export const APP_TOPICS = { ...desktopTopics, ...processTopics, ...netTopics, ...taskTopics } as const;
