/**
 * How the Quibnet service's push service talks to a browser. Sites post encrypted messages to the address of a subscription. The service
 * decrypts them and delivers them, together with those of its own apps, on one socket for each account of a browser.
 */
export const PUSH_SOCKET_PATH = '/ws/push';
export const PUSH_GATEWAY_PATH = '/push/subscriptions';

/** The request to the gateway, with the sign-in token. */
export type PushWish = {
  /** The recipient of the push messages: this browser, in one of its accounts. */
  deviceToken: string;
  platform: 'desktop';
  origin: string;
  /** The public key that the site signs with, as base64url; empty if it does not sign. */
  applicationServerKey: string;
};
export type PushAddress = { endpoint: string; keys: { p256dh: string; auth: string } };

/** One message on the socket. Everything but the first four fields comes from the sender. */
export type PushFrame = {
  /** Repeated until the browser has answered `{got: id}`. */
  id?: string;
  /** The subscription's address; messages from the service's own apps have none. */
  endpoint?: string;
  /** The site's original message in Base64, for its service worker. */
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
