/** The user's account at the code host, for the programs of web apps that may use it. */
import { perShell } from '../shell/index.ts';
import { GitHubAuth } from './github-auth.ts';

export { githubAuthEnv } from './github-auth.ts';

export const codeHostAccount = perShell(
  ({ userData, settings, platform: { secrets, system, openWindow } }) =>
    new GitHubAuth({ userData, settings, secrets, system, openWindow }),
);
