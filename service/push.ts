/**
 * The push service. A browser asks for an address on behalf of a site. The site posts encrypted messages there (RFC 8030, 8188, 8291 and
 * 8292), and the browser receives them on its socket. Messages that it can't receive at once wait for it.
 */
import {
  createDecipheriv,
  createECDH,
  createPublicKey,
  hkdfSync,
  randomBytes,
  randomUUID,
  timingSafeEqual,
  verify,
} from 'node:crypto';
import type { IncomingMessage } from 'node:http';
import type { Socket } from 'node:net';
import { type RawData, type WebSocket, WebSocketServer } from 'ws';
import {
  PUSH_GATEWAY_PATH,
  PUSH_SOCKET_PATH,
  type PushAddress,
  type PushFrame,
  type PushReceipt,
  type PushWish,
} from '../src/shared/push.ts';
import type { Call } from './api.ts';
import type { Store } from './store.ts';

/**
 * Kept in `store.pushes.subscriptions` under a random id that is also the last part of the
 * endpoint. `privateKey` stays with the service, while `publicKey` and `auth` go out with the
 * address, because a sender needs both to encrypt.
 */
export type Subscription = {
  userId: string;
  /** The token of the sign-in that requested the address. The address expires with it. */
  token: string;
  /**
   * Compared with the `device` parameter of a socket. A browser must give the same value in both
   * places, or its messages are never sent to it.
   */
  device: string;
  origin: string;
  /**
   * Base64url of the 65-byte P-256 point with which the site's signatures are checked. If it is
   * empty, messages need no signature.
   */
  applicationServerKey: string;
  privateKey: string;
  publicKey: string;
  auth: string;
};
/** `device` is null if the message is for all browsers of the account. */
export type Held = { userId: string; device: string | null; until: number; topic: string; frame: PushFrame };

/**
 * Counts encrypted bytes. With a 65-byte sender key, 86 bytes of header, a 16-byte tag and one
 * delimiter leave at most 3993 bytes of text.
 */
const MAX_PAYLOAD = 4096;
/**
 * Shared by all accounts: the message that would be number 101 pushes out the oldest one.
 */
const MAX_HELD = 100;
/**
 * In seconds: 2,419,200. A longer TTL is shortened to this, not refused.
 */
const MAX_TTL = 28 * 24 * 60 * 60;
/** How far in the future a signature may expire. */
const MAX_SIGNED_MS = 24 * 60 * 60 * 1000;
/**
 * Characters kept of each displayed text. The frame still carries the whole payload.
 */
const LONGEST = 1000;

type Listener = { userId: string; token: string; device: string; client: WebSocket };

/**
 * Delivery is at least once. `#say` both sends a message and stores it, `connect` sends stored
 * ones to a new socket, and a receipt with the frame's id takes them out of the store. A browser
 * whose connection drops before its receipt arrives gets the message again while it is still held,
 * so it must tolerate repeats.
 */
export class Push {
  readonly #store: Store;
  readonly #listeners = new Set<Listener>();
  /**
   * `noServer` because the HTTP server owns the port and passes upgrades to `connect`. The limit
   * concerns what browsers send, which is just receipts.
   */
  readonly #server = new WebSocketServer({ noServer: true, maxPayload: 4096 });

  constructor(store: Store) {
    this.#store = store;
    store.signedOut.add(() => this.#signedOut());
  }

  /** Returns false if the address does not belong to the push service. */
  async answer(call: Call): Promise<boolean> {
    const { url, request, response, body, bytes, store } = call;
    // Returns true so that a branch can send its response and report the request as answered in
    // one statement.
    const json = (status: number, value: unknown, headers = {}) => {
      response.writeHead(status, { 'content-type': 'application/json', ...headers }).end(JSON.stringify(value));
      return true;
    };
    const token = request.headers.authorization?.replace(/^Bearer /, '') ?? '';
    if (url.pathname === PUSH_GATEWAY_PATH) {
      const account = store.account(token);
      if (request.method !== 'POST') return json(405, { error: 'Use POST.' });
      if (!account) return json(401, { error: 'Please sign in.' });
      const wish = readWish(body);
      if (!wish) return json(400, { error: 'This is not a subscription.' });
      return json(201, this.#subscribe(account.userId, token, wish, url.origin));
    }
    const [, id] = /^\/push\/([\w-]{36})$/.exec(url.pathname) ?? [];
    if (!id) return false;
    const subscription = Object.hasOwn(store.pushes.subscriptions, id) ? store.pushes.subscriptions[id] : undefined;
    // An id that never existed gets the same answer as one that has ended.
    if (!subscription) return json(410, { error: 'The subscription has ended.' });
    if (request.method === 'DELETE') {
      if (store.account(token)?.userId !== subscription.userId) return json(403, { error: 'This is not yours.' });
      // Comparing by identity works because `subscription` is the very object that the store
      // holds.
      this.#end((one) => one === subscription);
      return json(200, {});
    }
    if (request.method !== 'POST') return json(405, { error: 'Use POST.' });
    const { headers } = request;
    // Checked before the size and the decryption, so a message without a valid signature costs no
    // key derivation.
    if (!isSigned(headers.authorization, subscription, url.origin))
      return json(403, { error: 'The signature does not match the subscription.' });
    // A missing header becomes NaN. Every comparison with NaN is false, so the negated test
    // refuses it together with negative numbers and text.
    const ttl = Number(headers.ttl ?? Number.NaN);
    if (!(ttl >= 0)) return json(400, { error: 'The header "TTL" is missing.' });
    if (bytes.length > MAX_PAYLOAD) return json(413, { error: `More than ${MAX_PAYLOAD} bytes.` });
    // A push without a body is valid and is not encrypted. The empty buffer is still truthy, so
    // only a failed decryption leads to the 400 below.
    const payload = bytes.length > 0 ? decrypt(bytes, headers['content-encoding'], subscription) : Buffer.alloc(0);
    if (!payload) return json(400, { error: 'The message could not be decrypted.' });
    const endpoint = `${url.origin}${url.pathname}`;
    const frame = { ...noticeIn(payload, subscription.origin), endpoint, payload: payload.toString('base64') };
    const { userId, device } = subscription;
    // With a TTL of 0, `until` is already reached: open sockets get the message, but later ones
    // don't. The id in front of the topic keeps one subscription from replacing the messages of
    // another.
    this.#say({
      userId,
      device,
      until: Date.now() + Math.min(ttl, MAX_TTL) * 1000,
      topic: headers.topic ? `${id} ${headers.topic}` : '',
      frame,
    });
    // `#say` has set the id on this same frame object, so the location names the message that
    // browsers confirm. The header `ttl` reports the time granted, which may be shorter than
    // requested.
    return json(201, {}, { location: `${endpoint}/${frame.id ?? randomUUID()}`, ttl: String(Math.min(ttl, MAX_TTL)) });
  }

  /**
   * Sends from one of the service's own apps to all browsers of an account. While none is connected, only the latest message of each
   * `topic` is kept, so that a week's absence does not end in a flood of notifications.
   */
  send(userId: string, frame: PushFrame, topic = ''): void {
    const until = Date.now() + MAX_TTL * 1000;
    // Held messages of all accounts share one list, so the topic needs the user's id in front. An
    // empty topic stays empty and replaces nothing.
    this.#say({ userId, device: null, until, topic: topic && `${userId} ${topic}`, frame });
  }

  /**
   * False lets the caller try its next socket handler. A socket that is refused for lack of a
   * sign-in still counts as handled.
   */
  connect = (request: IncomingMessage, socket: Socket, head: Buffer): boolean => {
    const url = URL.parse(request.url ?? '', 'https://x');
    if (url?.pathname !== PUSH_SOCKET_PATH) return false;
    const { searchParams } = url;
    const token = searchParams.get('token') ?? '';
    const account = this.#store.account(token);
    this.#server.handleUpgrade(request, socket, head, (client) => {
      // Must come first: an `error` event without a handler would throw and could end the process.
      client.on('error', () => client.terminate());
      // Refused only after the handshake, because a close code can reach the client only over an
      // open WebSocket.
      if (!account) return client.close(4401, 'Sign in first.');
      const listener = { userId: account.userId, token, device: searchParams.get('device') ?? '', client };
      this.#listeners.add(listener);
      client.on('close', () => this.#listeners.delete(listener));
      client.on('message', (data) => this.#received(listener, data));
      // Registering the listener and sending what is held happen in one synchronous run, so no new
      // message can fall between the two or be sent twice.
      for (const held of this.#held()) if (isFor(held, listener)) client.send(JSON.stringify(held.frame));
    });
    return true;
  };

  /** Drops all connections like a network failure, for tests. */
  cut(): void {
    for (const { client } of this.#listeners) client.terminate();
  }

  /**
   * Every call creates a new id and key pair, so a site that asks twice has two working addresses.
   */
  #subscribe(userId: string, token: string, wish: PushWish, origin: string): PushAddress {
    const id = randomUUID();
    const keys = createECDH('prime256v1');
    const publicKey = keys.generateKeys('base64url');
    const auth = randomBytes(16).toString('base64url');
    const { deviceToken: device, origin: site, applicationServerKey } = wish;
    this.#store.pushes.subscriptions[id] = {
      userId,
      token,
      device,
      origin: site,
      applicationServerKey,
      privateKey: keys.getPrivateKey('base64url'),
      publicKey,
      auth,
    };
    this.#store.save();
    return { endpoint: `${origin}/push/${id}`, keys: { p256dh: publicKey, auth } };
  }

  #say(message: Held): void {
    const { pushes } = this.#store;
    // Set before sending and storing, because a receipt finds the held message by the id that the
    // browser was sent.
    message.frame.id = randomUUID();
    const listeners = [...this.#listeners].filter((one) => isFor(message, one));
    for (const { client } of listeners) client.send(JSON.stringify(message.frame));
    // Starts from the unexpired messages, so each new message also clears out expired ones. An
    // earlier message with the same topic gives way to this one.
    const others = this.#held().filter(({ topic }) => !topic || topic !== message.topic);
    pushes.held = [...others, message].slice(-MAX_HELD);
    this.#store.save();
  }

  #held(): Held[] {
    return this.#store.pushes.held.filter(({ until }) => until > Date.now());
  }

  /**
   * Only a listener that a message is meant for can confirm it. If it is for all browsers of an
   * account, the first receipt removes it, and browsers that connect later don't get it. Anything
   * that is not a matching receipt changes nothing.
   */
  #received(listener: Listener, data: RawData): void {
    let receipt: Partial<PushReceipt> | null = null;
    try {
      receipt = JSON.parse(String(data));
    } catch {
      /* no receipt */
    }
    const { pushes } = this.#store;
    const waiting = pushes.held.filter((held) => !(held.frame.id === receipt?.got && isFor(held, listener)));
    if (waiting.length === pushes.held.length) return;
    pushes.held = waiting;
    this.#store.save();
  }

  /**
   * Asks the store about every token, so it works the same whether one sign-in has ended or all of
   * them.
   */
  #signedOut(): void {
    for (const { token, client } of this.#listeners) if (!this.#store.account(token)) client.close(4401, 'Signed out.');
    this.#end(({ token }) => !this.#store.account(token));
  }

  #end(isOver: (subscription: Subscription) => boolean): void {
    const { pushes } = this.#store;
    const ended = Object.entries(pushes.subscriptions).filter(([, one]) => isOver(one));
    if (ended.length === 0) return;
    for (const [id] of ended) delete pushes.subscriptions[id];
    // An endpoint ends with its subscription's id, which is how waiting messages are found. Frames
    // without an endpoint stay.
    pushes.held = pushes.held.filter(({ frame }) => !ended.some(([id]) => frame.endpoint?.endsWith(`/${id}`)));
    this.#store.save();
  }
}

const isFor = (held: Held, { userId, device }: Listener): boolean =>
  held.userId === userId && (held.device === null || held.device === device);

function readWish(body: string): PushWish | null {
  try {
    const wish = JSON.parse(body) as PushWish;
    // The body `null` is valid JSON, but taking it apart throws, so it ends in the `catch` too.
    const { deviceToken, origin, applicationServerKey } = wish;
    const isWhole = typeof deviceToken === 'string' && typeof applicationServerKey === 'string';
    return isWhole && URL.parse(origin)?.origin === origin ? wish : null;
  } catch {
    return null;
  }
}

/** If a site registered a key, it must sign each message for this service, valid for at most a day. */
function isSigned(header: string | undefined, { applicationServerKey }: Subscription, origin: string): boolean {
  if (!applicationServerKey) return true;
  const [, token = '', key = ''] = /^vapid t=([\w.-]+), ?k=([\w-]+)=*$/i.exec(header ?? '') ?? [];
  const [given, known] = [key, applicationServerKey].map((text) => Buffer.from(text, 'base64url'));
  // An uncompressed point has 65 bytes: a leading 4, then x and y with 32 each. The lengths are
  // compared first because `timingSafeEqual` throws if they differ.
  if (given!.length !== 65 || known!.length !== 65 || !timingSafeEqual(given!, known!)) return false;
  const [head = '', claims = '', signature = ''] = token.split('.');
  try {
    const { aud, exp } = JSON.parse(Buffer.from(claims, 'base64url').toString()) as { aud: string; exp: number };
    const { alg } = JSON.parse(Buffer.from(head, 'base64url').toString()) as { alg: string };
    // `exp` is in seconds. If it is missing, `left` is NaN and the range check fails. The extra
    // minute admits a sender whose clock runs slightly ahead and who signs for a full day.
    const left = exp * 1000 - Date.now();
    if (alg !== 'ES256' || aud !== origin || !(left > 0 && left <= MAX_SIGNED_MS + 60_000)) return false;
    const [x, y] = [known!.subarray(1, 33), known!.subarray(33)].map((part) => part.toString('base64url'));
    // The signature covers the encoded text, not the parsed JSON. It is the plain pair r and s, as
    // in a JWT, whereas Node expects DER by default.
    return verify(
      'sha256',
      Buffer.from(`${head}.${claims}`),
      {
        key: createPublicKey({ format: 'jwk', key: { kty: 'EC', crv: 'P-256', x, y } }),
        dsaEncoding: 'ieee-p1363',
      },
      Buffer.from(signature, 'base64url'),
    );
  } catch {
    return false;
  }
}

/** Decrypts a message; null if it was not encrypted for this subscription. A push is a single record. */
function decrypt(message: Buffer, encoding: string | undefined, subscription: Subscription): Buffer | null {
  if (encoding !== 'aes128gcm' || message.length < 21) return null;
  // The header is 16 bytes of salt, 4 of record size and 1 of key length, 21 in total. A key
  // length of 65 puts the ciphertext at byte 86.
  const keyEnd = 21 + message[20]!;
  const [salt, sender, sealed] = [message.subarray(0, 16), message.subarray(21, keyEnd), message.subarray(keyEnd)];
  try {
    const own = createECDH('prime256v1');
    own.setPrivateKey(subscription.privateKey, 'base64url');
    // The receiver's key comes before the sender's. In any other order, the derived key differs
    // and the tag check fails.
    const info = Buffer.concat([Buffer.from('WebPush: info\0'), own.getPublicKey(), sender]);
    // The first derivation mixes the shared secret with `auth`. The second, in `derive`, uses the
    // message's salt to get a key of 16 bytes and a nonce of 12.
    const secret = hkdfSync('sha256', own.computeSecret(sender), Buffer.from(subscription.auth, 'base64url'), info, 32);
    const derive = (name: string, length: number) =>
      Buffer.from(hkdfSync('sha256', Buffer.from(secret), salt, Buffer.from(`Content-Encoding: ${name}\0`), length));
    const decipher = createDecipheriv('aes-128-gcm', derive('aes128gcm', 16), derive('nonce', 12));
    decipher.setAuthTag(sealed.subarray(-16));
    const padded = Buffer.concat([decipher.update(sealed.subarray(0, -16)), decipher.final()]);
    // After the text come a 2, which marks the last record, and any number of zeros. For the bytes
    // 72 105 2 0 0, `end` is 2 and "Hi" is returned. If all are zero, `end` is -1 and the result
    // is null.
    const end = padded.findLastIndex((byte) => byte !== 0);
    return padded[end] === 2 ? padded.subarray(0, end) : null;
  } catch {
    return null;
  }
}

/**
 * What to show of a message if none of the site's workers handles it. There is no common format, so this covers the usual ones: fields at
 * the top level, or inside "notification" or "data".
 */
function noticeIn(payload: Buffer, origin: string): PushFrame {
  const text = payload.toString('utf8');
  let sent: Record<string, unknown> = {};
  try {
    sent = fields(JSON.parse(text));
  } catch {
    sent = { body: text };
  }
  const places = [fields(sent.notification), sent, fields(fields(sent.notification).data), fields(sent.data)];
  // An earlier place wins over an earlier name: `{"text":"a","data":{"body":"b"}}` gives "a" as
  // the body.
  const first = (...names: string[]) => {
    for (const place of places)
      for (const name of names) {
        const value = place[name];
        if (typeof value === 'string' && value) return value.slice(0, LONGEST);
      }
    return undefined;
  };
  return {
    appName: new URL(origin).host,
    title: first('title'),
    body: first('body', 'message', 'text'),
    icon: first('icon'),
    uri: first('url', 'uri', 'navigate', 'link', 'click_action', 'path'),
  };
}

/**
 * Returns an empty object for anything else, so lookups can be chained without checks.
 */
const fields = (value: unknown): Record<string, unknown> =>
  typeof value === 'object' && value !== null ? (value as Record<string, unknown>) : {};
