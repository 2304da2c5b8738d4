/** The user's answers to what pages asked, and the decisions kept for each site. */
import type { SitePermState } from '../../shared/records.ts';
import type { Commands } from '../shell/index.ts';
import { prompts } from './prompts.ts';
import { normalizePerm, sitePermissions } from './site-permissions.ts';

/**
 * Typed as `unknown[]` so that `includes` accepts an unchecked value, while `satisfies` still
 * rejects a misspelled state.
 */
const STATES: readonly unknown[] = ['allow', 'block', 'ask'] satisfies SitePermState[];

/**
 * The messages arrive unchecked. Consent needs exactly `true`, so a missing or odd value refuses,
 * and an answer is kept unless `notNow` is `true`.
 */
export const permissionCommands: Commands = {
  'permission-respond': (context, { id, allow, notNow }) => ({
    ok: prompts.of(context.shell).answerPermission(context, id, allow === true, notNow !== true),
  }),
  'cert-respond': (context, { id, trust, remember }) => ({
    ok: prompts.of(context.shell).answerCertificate(context, id, trust === true, remember === true),
  }),
  'display-media-respond': (context, { id, sourceId }) => prompts.of(context.shell).answerScreen(context, id, sourceId),
  'site-permissions-list': (context) => ({
    sites: sitePermissions.of(context.shell).list(context.identity.accountId),
  }),
  'site-permissions-get': (context, sent) => {
    const origin = originOf(sent.origin);
    return { site: origin ? sitePermissions.of(context.shell).effective(origin, context.identity.accountId) : null };
  },
  'site-permissions-set': (context, { permission, state, ...sent }) => {
    const origin = originOf(sent.origin);
    const perm = normalizePerm(permission);
    // An unusable site, permission or state changes nothing, yet the reply is still `ok`.
    if (origin && perm && STATES.includes(state))
      sitePermissions.of(context.shell).set(origin, perm, state as SitePermState, context.identity.accountId);
    return { ok: true };
  },
  'site-permissions-reset': (context, { origin }) => {
    sitePermissions.of(context.shell).reset(originOf(origin), context.identity.accountId);
    return { ok: true };
  },
};

function originOf(value: unknown): string {
  if (typeof value !== 'string') return '';
  const origin = URL.parse(value)?.origin;
  return origin && origin !== 'null' ? origin : value;
}
