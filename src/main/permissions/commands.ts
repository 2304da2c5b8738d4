/** The user's answers to what pages asked, and the decisions kept for each site. */
import type { SitePermState } from '../../shared/records.ts';
import { normalizePerm } from './site-permissions.ts';
import { commandBlock } from '../shell/block.ts';

const STATES: readonly unknown[] = ['allow', 'block', 'ask'] satisfies SitePermState[];

export const promptCommands = commandBlock({
  'permission-respond': (context, { id, allow }) => ({
    ok: context.shell.prompts.answerPermission(context, id, allow === true),
  }),
  'cert-respond': (context, { id, trust, remember }) => ({
    ok: context.shell.prompts.answerCertificate(context, id, trust === true, remember === true),
  }),
  'display-media-respond': (context, { id, sourceId }) => context.shell.prompts.answerScreen(context, id, sourceId),
  'site-permissions-list': ({ shell, permissionScope }) => ({ sites: shell.sitePermissions.list(permissionScope) }),
  'site-permissions-get': ({ shell, permissionScope }, sent) => {
    const origin = originOf(sent.origin);
    return { site: origin ? shell.sitePermissions.effective(origin, permissionScope) : null };
  },
  'site-permissions-set': ({ shell, permissionScope }, { permission, state, ...sent }) => {
    const origin = originOf(sent.origin);
    const perm = normalizePerm(permission);
    if (origin && perm && STATES.includes(state))
      shell.sitePermissions.set(origin, perm, state as SitePermState, permissionScope);
    return { ok: true };
  },
  'site-permissions-reset': ({ shell, permissionScope }, { origin }) => {
    shell.sitePermissions.reset(originOf(origin), permissionScope);
    return { ok: true };
  },
});

function originOf(value: unknown): string {
  if (typeof value !== 'string') return '';
  const origin = URL.parse(value)?.origin;
  return origin && origin !== 'null' ? origin : value;
}
