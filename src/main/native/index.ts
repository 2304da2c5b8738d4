/**
 * The road from the user's own web apps to what only the browser can do. Their pages find `QuibNative`; what they call on it is
 * answered by the capabilities (`native` in their records), once it is clear here who calls.
 */
import type { Sender } from '../../platform/index.ts';
import { isTrustedOrigin, trustOf } from '../../shared/settings.ts';
import { type Capability, fields, type NativeChannels, type Shell } from '../shell/index.ts';
import { passkeyBridgeIdentity } from './identity.ts';

export const native: Capability = {
  name: 'native',
  start(shell) {
    const channels = channelsOf(shell);
    const { settings, platform } = shell;
    const { host } = new URL(settings.serviceOrigin);
    const hosts = [host, `*.${host}`, ...settings.trustedOrigins.map((origin) => new URL(origin).host)];
    platform.sessions.addScript('trusted-page', [trustOf(settings)], {
      world: 'page',
      match: hosts.map((name) => `https://${name}/*`),
    });
    return platform.channels.handle(
      'quibNative:invoke',
      ({ contents, frame }) => contents.kind !== 'chrome' && isTrustedOrigin(frame.origin, settings),
      (sender, request) => invoke(shell, channels, sender, request),
    );
  },
};

function invoke(shell: Shell, channels: NativeChannels, { contents, frame }: Sender, request: unknown): unknown {
  const { channel: name, payload } = fields(request);
  const channel = String(name);
  const context = contents.window && shell.contextOf(contents.window);
  const profileId = context?.profileState?.id ?? null;
  const origin = webOrigin(frame.url) === frame.origin ? frame.origin : null;
  const identity = passkeyBridgeIdentity({
    channel,
    defaultSession: contents.session === shell.sessionForLocalId(),
    profileId,
    profileOwnerValid: context?.win.destroyed === false,
    profilePartitionMatches: profileId !== null && contents.session === shell.sessionForLocalId(profileId),
    topFrame: frame.top,
    callerOrigin: origin,
    topOrigin: webOrigin(contents.url),
  });
  if (identity === 'reject') throw new Error('QuibNative is unavailable for this browser identity');
  if (!origin || !context) throw new Error('quibNative is unavailable in this context');
  const answer = Object.hasOwn(channels, channel) ? channels[channel] : undefined;
  if (!answer) throw new Error(`NativeUnavailable: ${channel}`);
  return answer({ context, page: contents, origin }, payload);
}

function channelsOf({ capabilities }: Shell): NativeChannels {
  const all: Record<string, NativeChannels[string]> = {};
  for (const { name, native: own = {} } of capabilities) {
    for (const [channel, answer] of Object.entries(own)) {
      if (Object.hasOwn(all, channel)) throw new Error(`"${channel}" is answered twice, the second time by ${name}.`);
      all[channel] = answer;
    }
  }
  return all;
}

/** Null for an address that has none of its own, such as "about:blank". */
function webOrigin(address: string): string | null {
  const url = URL.parse(address);
  return url && /^https?:$/.test(url.protocol) ? url.origin : null;
}
