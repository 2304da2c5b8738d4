/** What the world of our scripts in a page and the main process say to each other. */

/** The engine's name for the world of our scripts. */
export const HOST_WORLD = 'quib';
/** The channel for its messages: a global in that world that the engine creates when the main process requests it. */
export const BINDING = 'quibSend';

/**
 * From the page: kind, request number, channel, arguments. With a `plea`, the message comes from the page's own world, and our world next
 * to it has only forwarded it. It starts with "opaque" if the document has no origin, whatever its address looks like.
 */
export type PageMessage = [
  kind: 'invoke' | 'send' | 'opaque',
  id: number,
  channel: string,
  args: unknown[],
  plea?: Plea,
];
/**
 * To the page: an event for our world or for the page's own, or the reply to a request. `code` identifies an error, since messages may
 * change.
 */
export type HostMessage =
  | [kind: 'event' | 'page-event', channel: string, args: unknown[]]
  | [kind: 'reply', id: number, ok: boolean, value: unknown, code?: string | undefined];

/** What our world has verified about a document whose own world sends a request, since nothing from there can be trusted. */
export type Plea = {
  /** The user has just clicked or typed. */
  pressed: boolean;
  /** Which of `GUARDED_FEATURES` the surrounding documents allow it to use. */
  features: string[];
};
export const GUARDED_FEATURES = [
  'midi',
  'display-capture',
  'publickey-credentials-get',
  'publickey-credentials-create',
] as const;
export type GuardedFeature = (typeof GUARDED_FEATURES)[number];

/** The secret names that our scripts in other worlds use to find the one that reaches the main process. */
export type Doors = {
  /** For the page's own world. If a page discovers it, it can send only what every page may send. */
  page: string;
  /** For worlds that no page can reach. Never include it in a script for a page's own world. */
  own: string;
};

/** Not sent to the main process: goes directly to our scripts in the page's own world, followed by a channel and its arguments. */
export const FOR_PAGE = 'quib:for-page';

/** In characters. Sites send little; the user's own apps and extensions may send files. */
export const LONGEST_PLEA = 100_000;
export const LONGEST_MESSAGE = 64_000_000;
/** Longer messages use a socket if possible: the engine takes up to half a second to deliver a megabyte (seen in 156). */
export const LONG_TEXT = 50_000;
/** Sent instead of a message: the document has a lot to send, and waits for its socket. */
export const LANE_WANTED = 'lane';
