/** The user's answers to what pages asked, and the decisions kept for each site. */
import { normalizePerm, type SitePermState } from '../shell/site-permissions.ts';
import { type CommandBlock, fields } from './block.ts';

/**
 * Typed as `unknown` so that `includes` can test a raw value from the page; `satisfies` still
 * checks the entries.
 */
const STATES: readonly unknown[] = ['allow', 'block', 'ask'] satisfies SitePermState[];

export const promptCommands: CommandBlock = (context, command, args) => {
  const { shell: { prompts, sitePermissions }, permissionScope: scope } = context;
  const { id, allow, trust, remember, sourceId, permission, state } = fields(args);
  const origin = originOf(fields(args).origin);
  switch (command) {
    case 'permission-respond':
      // Only a literal `true` allows; a missing value, 1 or 'true' counts as a refusal. The
      // certificate answer below follows the same rule.
      return { ok: prompts.answerPermission(context, id, allow === true) };
    case 'cert-respond':
      return { ok: prompts.answerCertificate(context, id, trust === true, remember === true) };
    case 'display-media-respond':
      return prompts.answerScreen(context, id, sourceId);
    case 'site-permissions-list':
      return { sites: sitePermissions.list(scope) };
    case 'site-permissions-get':
      return { site: origin ? sitePermissions.effective(origin, scope) : null };
    case 'site-permissions-set': {
      const perm = normalizePerm(permission);
      // Stored only if the origin, the permission and the state all hold up, which is what makes
      // the cast sound.
      if (origin && perm && STATES.includes(state)) sitePermissions.set(origin, perm, state as SitePermState, scope);
      return { ok: true };
    }
    case 'site-permissions-reset':
      sitePermissions.reset(origin, scope);
      return { ok: true };
    default:
      return undefined;
  }
};

function originOf(value: unknown): string {
  if (typeof value !== 'string') return '';
  const origin = URL.parse(value)?.origin;
  return origin && origin !== 'null' ? origin : value;
}
