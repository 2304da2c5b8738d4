/** Whether the page runs on a phone. Settled from the host's greeting before the first render. */
import type { HostHandshake } from '../../shared/bridge/bridge-port-protocol.ts';

declare global {
  var __PLATFORM__: string | undefined;
}

export const BUILD_IS_MOBILE = globalThis.__PLATFORM__ === 'mobile';
export let IS_MOBILE = BUILD_IS_MOBILE;
export let hostHandshake: HostHandshake | null = null;

export function applyHostHandshake(handshake: HostHandshake | null): void {
  hostHandshake = handshake;
  IS_MOBILE = handshake ? handshake.platform !== 'desktop' : BUILD_IS_MOBILE;
}
