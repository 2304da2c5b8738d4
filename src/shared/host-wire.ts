/** What the world of our scripts in a page and the main process say to each other. */

/** The engine's name for the world of our scripts. */
export const HOST_WORLD = 'quib';
/** What its messages go through: a global there that the engine makes when the main process asks for it. */
export const BINDING = 'quibSend';

/**
 * From the page: kind, number of the request, channel, arguments. With a `plea` it comes from the page's own world, and our world
 * beside that has only passed it on. "opaque" comes first where the document has no origin, whatever its address looks like.
 */
export type PageMessage = [
  kind: 'invoke' | 'send' | 'opaque',
  id: number,
  channel: string,
  args: unknown[],
  plea?: Plea,
];
/**
 * To the page: news for our world, or for the page's own one, or the reply to a request. `code` tells errors apart, whose words may
 * change.
 */
export type HostMessage =
  | [kind: 'event' | 'page-event', channel: string, args: unknown[]]
  | [kind: 'reply', id: number, ok: boolean, value: unknown, code?: string | undefined];

/** What our world has seen of a document whose own world asks for something: nothing there can be believed. */
export type Plea = {
  /** The user has clicked or typed just now. */
  pressed: boolean;
  /** What the documents around it let it use, of `GUARDED_FEATURES`. */
  features: string[];
};
export const GUARDED_FEATURES = [
  'midi',
  'display-capture',
  'publickey-credentials-get',
  'publickey-credentials-create',
] as const;
export type GuardedFeature = (typeof GUARDED_FEATURES)[number];

/** The secret names by which scripts of ours in other worlds find the one that reaches the main process. */
export type Doors = {
  /** For the page's own world. Who finds it out can say there what every page may say. */
  page: string;
  /** For worlds that no page reaches. It never stands in a script for a page's own. */
  own: string;
};

/** Not for the main process: our scripts in the page's own world hear at once what follows, a channel and its arguments. */
export const FOR_PAGE = 'quib:for-page';

/** In signs. Sites have little to say; what the user's own apps and extensions send may be files. */
export const LONGEST_PLEA = 100_000;
export const LONGEST_MESSAGE = 64_000_000;
/** What is longer goes by a socket where there can be one: the engine takes up to half a second to hand a megabyte over (seen in 156). */
export const LONG_TEXT = 50_000;
/** Instead of a message: the document has much to say, and waits for its socket. */
export const LANE_WANTED = 'lane';
