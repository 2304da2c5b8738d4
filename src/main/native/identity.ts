/** Whose pages may reach what: everything for the first account, passkeys alone for the others, nothing for private windows. */
import { WEB_AUTHN_CHANNELS } from '../../shared/passkeys.ts';

export type BridgeIdentity = 'default' | 'profile' | 'reject';

export type Asking = {
  channel: string;
  defaultSession: boolean;
  profileId: string | null;
  profileOwnerValid: boolean;
  profilePartitionMatches: boolean;
  topFrame: boolean;
  callerOrigin: string | null;
  topOrigin: string | null;
};

export function passkeyBridgeIdentity(asking: Asking): BridgeIdentity {
  const { channel, profileId, callerOrigin, topOrigin } = asking;
  const isForPasskeys = (WEB_AUTHN_CHANNELS as readonly string[]).includes(channel);
  // A frame could ask under the name of a page that the user does not see.
  const isPageItself = asking.topFrame && callerOrigin !== null && callerOrigin === topOrigin;
  if (profileId !== null)
    return isForPasskeys && isPageItself && asking.profileOwnerValid && asking.profilePartitionMatches
      ? 'profile'
      : 'reject';
  if (!asking.defaultSession || (isForPasskeys && !isPageItself)) return 'reject';
  return 'default';
}
