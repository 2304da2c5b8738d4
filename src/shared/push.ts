/**
 * How the Quibnet service's push service talks to a browser. Sites post encrypted messages to the address of a subscription. The service
 * decrypts them and delivers them, together with those of its own apps, on one socket for each account of a browser.
 */
export const PUSH_SOCKET_PATH = '/ws/push';
export const PUSH_GATEWAY_PATH = '/push/subscriptions';

/** What the gateway is asked for, with the sign-in token. */
export type PushWish = {
  /** Whose pushes these are: the browser's, in one of its accounts. */
  deviceToken: string;
  platform: 'desktop';
  origin: string;
  /** The public key that the site signs with, as base64url; empty when it signs nothing. */
  applicationServerKey: string;
};
export type PushAddress = { endpoint: string; keys: { p256dh: string; auth: string } };

/** One message on the socket. Everything in it but the first four is what the sender wrote. */
export type PushFrame = {
  /** Said again until the browser has answered `{got: id}`. */
  id?: string;
  /** The subscription's address; a message of the service's own apps has none. */
  endpoint?: string;
  /** The site's message as it wrote it, in base64, for its own worker. */
  payload?: string;
  appName?: string;
  icon?: string;
  title?: string;
  body?: string;
  uri?: string;
  buttons?: unknown;
  data?: unknown;
};
export type PushReceipt = { got: string };
