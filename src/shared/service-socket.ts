/**
 * What a device and the Quibnet service say to each other on their socket. The device's sign-in token is in the address. Whatever the
 * socket follows is first sent as a complete list, and then as changes to it.
 */
export const SOCKET_PATH = '/ws';
/** The service closes a socket with this code if it does not know the token; retrying is useless. */
export const NOT_SIGNED_IN = 4401;

export type Welcome = {
  user: { userId: string };
  /** Identifies what the service has stored for this account. Changes whenever that storage starts out empty. */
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
  /** `whole`: replaces everything before it. `more`: the list is complete only with the next frame, or a later one. */
  | { track: number; whole: boolean; put: [id: string, doc: unknown][]; remove: string[]; more?: boolean }
  | { emit: string; data: unknown };
