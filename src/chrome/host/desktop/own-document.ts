import { isTrustedBridgeDocument } from '../../../shared/bridge/bridge-port-protocol.ts';

/** The engine's profile has one installed app, ours, whose identity is created during installation. */
const APP_SCHEME = 'isolated-app:';

export function isOwnDocument(address: string): boolean {
  const url = URL.parse(address);
  return isTrustedBridgeDocument(address, { own: url?.protocol === APP_SCHEME ? `${APP_SCHEME}//${url.host}` : '' });
}
