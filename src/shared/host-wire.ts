/** What the world of our scripts in a page and the main process say to each other. */

/** Name of that world. */
export const HOST_WORLD = 'quib';
/** What its messages go through: a global there that the engine makes when the main process connects the document. */
export const BINDING = 'quibSend';

/** From the page: kind, number of the request, channel, arguments. */
export type PageMessage = [kind: 'invoke' | 'send', id: number, channel: string, args: unknown[]];
/** To the page: a message on a channel, or the reply to a request. `code` tells errors apart, whose words may change. */
export type HostMessage =
  | [kind: 'event', channel: string, args: unknown[]]
  | [kind: 'reply', id: number, ok: boolean, value: unknown, code?: string | undefined];
