/** What pages ask of the user, and what was decided for their sites. */
import type { Contents } from '../../platform/index.ts';
import type { SitePermState } from '../../shared/records.ts';
import type { Capability, Shell, ShellWindowContext } from '../shell/index.ts';
import { permissionCommands } from './commands.ts';
import { earlyDecisions } from './early-decisions.ts';
import { prompts } from './prompts.ts';
import { sitePermissions, type TrackedPermission } from './site-permissions.ts';

export const permissions: Capability = {
  name: 'permissions',
  commands: permissionCommands,
  start: (shell) => onSiteDecisions(shell, (accountId) => earlyDecisions.of(shell).changed(accountId)),
  identityOpened(identity, shell) {
    prompts.of(shell).attach(identity.session);
    earlyDecisions.of(shell).follow(identity);
  },
  storageOpened: ({ session, identity }, shell) => prompts.of(shell).attach(session, identity.session),
  pageReady: (context) => prompts.of(context.shell).showAgain(context),
  identityClosed(identity, shell) {
    prompts.of(shell).release(identity);
    if (identity.kind === 'profile') sitePermissions.of(shell).release(identity.id);
  },
};

/** The user's decision about a site, for the window's identity. */
export const siteDecision = (context: ShellWindowContext, origin: string, kind: TrackedPermission): SitePermState =>
  origin ? sitePermissions.of(context.shell).get(origin, kind, context.identity.accountId) : 'ask';

export const decideForSite = (
  context: ShellWindowContext,
  origin: string,
  kind: TrackedPermission,
  state: SitePermState,
) => sitePermissions.of(context.shell).set(origin, kind, state, context.identity.accountId);

/** An account's decision about a site, for code that runs without a window. */
export const accountDecision = (shell: Shell, accountId: string, origin: string, kind: TrackedPermission) =>
  sitePermissions.of(shell).get(origin, kind, accountId);

export const onSiteDecisions = (shell: Shell, changed: (accountId: string) => void): void => {
  sitePermissions.of(shell).onChanged(changed);
};

/** The state of a permission, without prompting. */
export const permissionState = (context: ShellWindowContext, permission: string, url: string): SitePermState =>
  prompts.of(context.shell).permissionState(context, permission, url);

/** For requests that don't come from the engine, such as a page asking to show notifications. `gone`: its document is. */
export const askPermission = (
  context: ShellWindowContext,
  page: Contents,
  permission: string,
  url: string,
  gone: AbortSignal,
): Promise<boolean> => prompts.of(context.shell).askPermission(context, page, permission, url, gone);
