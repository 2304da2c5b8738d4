/** What the account's other devices send to this one. */
import { dockScope, withOpenedTab } from '../dock/index.ts';
import type { Identity } from '../identities/index.ts';
import type { Shell } from '../shell/index.ts';
import type { DockEnvelope } from './engine.ts';
import type { KeyedService } from './keyed-services.ts';

export const envelopes: KeyedService = ({ shell, identity, engine, ends }) => {
  ends.defer(engine.onEnvelope((envelope) => takeEnvelope(shell, identity, envelope)));
};

export function takeEnvelope(shell: Shell, identity: Identity, { envelopeId, kind, payload }: DockEnvelope): void {
  if (kind === 'shutdown') return putToSleep(shell, identity);
  const { url, title = '' } = payload.tab ?? {};
  if (kind !== 'tab' || !url || !isPage(url)) return;
  const scope = dockScope(shell, identity.id);
  // The tab is added to the regular ones, and the current page stays in front. Its id comes from the envelope, so that an envelope that
  // arrives twice opens only one tab.
  withOpenedTab(scope, url, { id: `t-${envelopeId}`, title });
  scope.store?.flush(); // the service deletes the envelope after this, so the tab must be on disk
}

/** Whether a link from another device can open here. That device's files and internal pages don't exist on this one. */
export const isPage = (url: string): boolean => /^https?:$/.test(URL.parse(url)?.protocol ?? '');

/** Puts the other tabs to sleep without closing any. Pages with typed text stay awake, as does the one in front. */
function putToSleep(shell: Shell, identity: Identity): void {
  for (const window of shell.windows.ofIdentity(identity.id))
    shell.contextOf(window)?.send('vantle:run-command', 'hibernate-others', false);
}
