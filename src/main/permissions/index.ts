/** What pages ask of the user, and what was decided for their sites. */
import { join } from 'node:path';
import type { Contents } from '../../platform/index.ts';
import type { SitePermState } from '../../shared/records.ts';
import type { Capability, ShellWindowContext } from '../shell/index.ts';
import { permissionCommands } from './commands.ts';
import { prompts } from './prompts.ts';
import { scopeOf, sitePermissions, type TrackedPermission } from './site-permissions.ts';

export const permissions: Capability = {
  name: 'permissions',
  commands: permissionCommands,
  windowOpened: (context) => prompts.of(context.shell).attach(context),
  pageReady: (context) => prompts.of(context.shell).showAgain(context),
  releaseProfile({ session, root }, shell) {
    const scope = join(root, 'site-permissions.json');
    prompts.of(shell).release(session, scope);
    sitePermissions.of(shell).release(scope);
  },
};

/** What the user decided about a site for the window's identity. */
export const siteDecision = (context: ShellWindowContext, origin: string, kind: TrackedPermission): SitePermState =>
  origin ? sitePermissions.of(context.shell).get(origin, kind, scopeOf(context)) : 'ask';

export const decideForSite = (
  context: ShellWindowContext,
  origin: string,
  kind: TrackedPermission,
  state: SitePermState,
) => sitePermissions.of(context.shell).set(origin, kind, state, scopeOf(context));

/** What a permission comes to without a question. */
export const permissionState = (context: ShellWindowContext, permission: string, url: string): SitePermState =>
  prompts.of(context.shell).permissionState(context, permission, url);

/** For requests that do not come from the engine, such as a page's wish to send notices. */
export const askPermission = (
  context: ShellWindowContext,
  page: Contents,
  permission: string,
  url: string,
): Promise<boolean> => prompts.of(context.shell).askPermission(context, page, permission, url);
