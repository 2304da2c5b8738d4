/**
 * Pages read some decisions without waiting for an answer. So the user's decisions about a site are in its pages before their first
 * script, and in those of no other site. Open pages are told about changes.
 */
import type { Session } from '../../platform/index.ts';
import { SITE_DECISIONS, type SiteDecisions } from '../../shared/page-notes.ts';
import type { Identity } from '../identities/index.ts';
import { perShell } from '../shell/index.ts';
import { type SitePermissions, sitePermissions } from './site-permissions.ts';

const NOWHERE = /(?!)/;
const NOTHING: SiteDecisions = { notifications: 'ask', popups: false };

type Laid = { text: string; end: () => void };

export const earlyDecisions = perShell((shell) => new EarlyDecisions(sitePermissions.of(shell)));

class EarlyDecisions {
  readonly #decisions: SitePermissions;
  /** The scripts laid so far, by session and then by site. */
  readonly #laid = new Map<Session, { accountId: string; sites: Map<string, Laid> }>();

  constructor(decisions: SitePermissions) {
    this.#decisions = decisions;
  }

  follow({ accountId, kind, session, ends }: Identity): void {
    if (kind === 'private') return; // private pages never show notifications, and learn that a moment later
    this.#laid.set(session, { accountId, sites: new Map() });
    ends.defer(() => {
      for (const { end } of this.#laid.get(session)?.sites.values() ?? []) end();
      this.#laid.delete(session);
    });
    this.changed(accountId);
  }

  changed(accountId: string): void {
    const wanted = new Map<string, SiteDecisions>();
    for (const { origin } of this.#decisions.list(accountId)) {
      const notifications = this.#decisions.get(origin, 'notifications', accountId);
      const popups = this.#decisions.get(origin, 'popups', accountId) === 'allow';
      if (notifications !== 'ask' || popups) wanted.set(origin, { notifications, popups });
    }
    for (const [session, { accountId: owner, sites }] of this.#laid) {
      if (owner !== accountId) continue;
      const tell = (origin: string, decisions: SiteDecisions) => {
        for (const page of session.contents()) page.sendToOrigin(origin, SITE_DECISIONS, decisions);
      };
      for (const [origin, { text, end }] of sites) {
        const now = wanted.get(origin);
        if (JSON.stringify(now) === text) continue;
        end();
        sites.delete(origin);
        if (!now) tell(origin, NOTHING);
      }
      for (const [origin, decisions] of wanted) {
        if (sites.has(origin)) continue;
        const end = session.addScript('site-decisions', [decisions], {
          world: 'own',
          match: [`${origin}/*`],
          frames: NOWHERE,
        });
        sites.set(origin, { text: JSON.stringify(decisions), end });
        tell(origin, decisions);
      }
    }
  }
}
