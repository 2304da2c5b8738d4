/** What the chat app asks of the service. Its page says who it is by the sign-in cookie, as every page here does. */
import type { Call } from './api.ts';
import { Chats, Refused, type Share } from './chats.ts';
import { cookie } from './pages.ts';
import type { Push } from './push.ts';
import type { Account, Store } from './store.ts';

const PATH = '/chats/';
/** A quiet connection needs an occasional message, or clients would consider it dead. */
const SIGN_OF_LIFE_MS = 30_000;

/**
 * Watchers live inside a Chats, so all requests for one store must share the same instance; with a
 * second one, a message said through one would not wake pages that watch through the other. The
 * weak key lets an entry go once its store is no longer used.
 */
const known = new WeakMap<Store, Chats>();

export function chatsOf(store: Store): Chats {
  // The database sits beside the store's own file: `accounts.json` gives `accounts-chats.sqlite`,
  // and a name without `.json` just gets the ending. A store without a file keeps its chats in
  // memory.
  const chats = known.get(store) ?? new Chats(store, store.file?.replace(/(\.json)?$/, '-chats.sqlite') ?? ':memory:');
  known.set(store, chats);
  return chats;
}

type Given = Record<string, unknown>;
/**
 * Maps the part of the address after `/chats/` to its handler. The fields in `given` come straight
 * from the request body, so each handler converts or checks them before use. A handler that
 * returns nothing is answered with `null`.
 */
const answers: Record<string, (chats: Chats, me: Account, given: Given, store: Store) => unknown> = {
  all: (chats, me, _given, store) => ({
    me: { id: me.userId, name: me.name },
    people: store.people().filter(({ id }) => id !== me.userId),
    chats: chats.all(me),
  }),
  // A missing, zero or non-numeric `before` becomes undefined, so that `lines` uses its default
  // and starts from the newest line.
  lines: (chats, me, { id, before }) => chats.lines(me, String(id), Number(before) || undefined),
  start: (chats, me, { people, title }) => chats.start(me, people, text(title, 80)),
  say(chats, me, { id, text: words, share, sent }) {
    const line = { text: text(words, 4000), share: shareOf(share), sent: text(sent, 80) };
    // Runs after the share was checked, so a message without text whose share has, say, an `ftp:`
    // address is refused too.
    if (!line.sent || (!line.text && !line.share)) throw new Refused('There is nothing to send.');
    chats.say(me, String(id), line);
  },
  read: (chats, me, { id }) => chats.read(me, String(id)),
  pin: (chats, me, { id, pinned }) => chats.pin(me, String(id), pinned === true),
  remove: (chats, me, { id }) => chats.remove(me, String(id)),
  // A title that is not a string leaves the name as it is, while an empty string clears it, and
  // the members' names are shown again.
  change: (chats, me, { id, title, add }) =>
    chats.change(me, String(id), { title: typeof title === 'string' ? text(title, 80) : undefined, add }),
};

/** Returns false if the address does not belong to the chat. */
export function answerChat(call: Call, push: Pick<Push, 'send'>): boolean {
  const { url, request, response, store, body } = call;
  if (!url.pathname.startsWith(PATH)) return false;
  const json = (status: number, value: unknown) => {
    response
      .writeHead(status, { 'content-type': 'application/json', 'cache-control': 'no-store' })
      .end(JSON.stringify(value ?? null));
    return true;
  };
  const me = store.account(cookie(call));
  if (!me) return json(401, { error: 'Please sign in.' });
  const chats = chatsOf(store);
  const command = url.pathname.slice(PATH.length);
  // News and pictures are handled before the POST check, because browsers fetch both with GET.
  if (command === 'news') return tellNews(call, (hear) => chats.watch(me, hear));
  const picture = /^picture\/(\d+)$/.exec(command);
  if (picture) {
    const bytes = chats.picture(me, Number(picture[1]));
    if (!bytes) return json(404, { error: 'There is no such picture.' });
    // A line's picture is never changed after it is stored and line ids are not reused, so a
    // browser may keep it for a year. `private` keeps it out of shared caches.
    response.writeHead(200, { 'content-type': 'image/jpeg', 'cache-control': 'private, max-age=31536000' }).end(bytes);
    return true;
  }
  // Looks at own keys only, so that an address such as `/chats/constructor` does not find
  // something inherited from Object.
  const answer = Object.hasOwn(answers, command) ? answers[command] : undefined;
  if (!answer) return false;
  if (request.method !== 'POST') return json(405, { error: 'Use POST.' });
  try {
    const given = JSON.parse(body || '{}') as Given;
    const result = answer(chats, me, given, store);
    // Comes after the handler, so a refused message notifies nobody.
    if (command === 'say') notify(call, push, chats, me, String(given.id));
    return json(200, result);
  } catch (error) {
    if (error instanceof Refused) return json(409, { error: error.message });
    if (error instanceof SyntaxError) return json(400, { error: 'The body must be JSON.' });
    throw error;
  }
}

/**
 * Notifies everyone in the conversation. Their browsers know whether it is actually in view: an open chat may be hidden behind other
 * programs.
 */
function notify({ name }: Call, push: Pick<Push, 'send'>, chats: Chats, me: Account, id: string): void {
  // The chat is certain to be found: `say` has just succeeded for the same id, which requires that
  // this account is a current member. `people` leaves out the sender and those who left.
  const { title, kind, people, last } = chats.all(me).find((chat) => chat.id === id)!;
  const origin = `https://chat.${name}`;
  for (const { id: person } of people)
    push.send(
      person,
      {
        appName: 'Chat',
        icon: `${origin}/icon.png`,
        title: kind === 'group' ? `${me.name} in ${title}` : me.name,
        body: last?.text,
        uri: `${origin}/#${id}`,
      },
      `chat ${id}`,
    );
}

/**
 * Keeps the response open as an event stream. The events are empty: they tell the page that
 * something changed, and the page then asks for it with the other commands. The first one goes out
 * at once, before anything has happened.
 */
function tellNews({ response }: Call, watch: (hear: () => void) => () => void): boolean {
  response.writeHead(200, { 'content-type': 'text/event-stream', 'cache-control': 'no-store' }).write('data:\n\n');
  const stop = watch(() => response.write('data:\n\n'));
  // A line that starts with a colon is a comment in an event stream, so it keeps the connection
  // busy without causing an event. The timer does not keep the process running.
  const alive = setInterval(() => response.write(':\n\n'), SIGN_OF_LIFE_MS).unref();
  // Without this, the timer and the watcher would go on writing to a closed response and keep it
  // in memory.
  response.once('close', () => {
    clearInterval(alive);
    stop();
  });
  return true;
}

const text = (value: unknown, most: number): string => (typeof value === 'string' ? value.trim().slice(0, most) : '');

function shareOf(value: unknown): Share | undefined {
  const { title, url, excerpt, picture, ratio } = (value ?? {}) as Given;
  const address = URL.parse(text(url, 2048));
  if (!address || !/^https?:$/.test(address.protocol)) return undefined;
  const quoted = text(excerpt, 1200);
  return {
    title: text(title, 200) || address.hostname,
    url: address.href,
    ...(quoted && { excerpt: quoted }),
    ...(typeof picture === 'string' && picture.length <= 225_280 && { picture }),
    ...(typeof ratio === 'number' && ratio > 0 && { ratio }),
  };
}
