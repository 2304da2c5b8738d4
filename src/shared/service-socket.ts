/**
 * What a device and the Quibnet service say to each other on their socket. The device's sign-in token is in the address. Whatever the
 * socket follows is first sent as a complete list, and then as changes to it.
 */
export const SOCKET_PATH = '/ws';
/** The service closes a socket whose token it does not know with this code, and trying again is of no use. */
export const NOT_SIGNED_IN = 4401;

export type Welcome = {
  user: { userId: string };
  /** Names what the service has stored for this account. The name is a new one whenever that storage begins empty. */
  storage: string;
};

export type DeviceFrame =
  | { ask: number; name: string; input: unknown }
  | { track: number; collection: string; keys: Record<string, string> }
  | { untrack: number }
  | { emit: string; data: unknown };

export type ServiceFrame =
  | { welcome: Welcome }
  | { answer: number; result: unknown }
  | { answer: number; error: string }
  /** `whole`: what was there before is no longer. `more`: the list is complete with the next frame, or a later one. */
  | { track: number; whole: boolean; put: [id: string, doc: unknown][]; remove: string[]; more?: boolean }
  | { emit: string; data: unknown };
