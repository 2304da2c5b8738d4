/** Asks the service for what is new. */
import type { Line } from '../../chats.ts';
import { make } from '../app.ts';
import { frame } from './frame.ts';
import { main, say } from './screen.ts';
import { ask, askAll, MOST_LINES, Trouble } from './service.ts';
import { arrived, chatOf, known, opened, setOpen, unsent } from './state.ts';

const AGAIN_MS = 5000;

let show = (): void => {};
/** `work` is done each time that everything is known anew. */
export const onNews = (work: () => void): void => {
  show = work;
};

let again: ReturnType<typeof setTimeout>;
let turn = Promise.resolve();
let next: Promise<void> | null = null;
/**
 * The requests run one after the other, so that an older answer never comes last. While one waits for its turn, further callers
 * share it.
 */
export function refresh(): Promise<void> {
  next ??= turn = turn.then(() => {
    next = null;
    return look();
  });
  return next;
}

async function look(): Promise<void> {
  let hasGone = false;
  try {
    Object.assign(known, await askAll());
    for (const { id, last } of known.chats) {
      // The last message of the conversation is one of ours, whose answer never came. It has arrived, and so has what was written
      // before it.
      const marks = last?.sent ? unsent.of(id).map(({ mark }) => mark) : [];
      unsent.drop(id, marks.slice(0, marks.indexOf(last?.sent ?? '') + 1));
    }
    if (opened.id && !chatOf(opened.id)) {
      setOpen(null);
      hasGone = true;
    }
    const { id } = opened;
    if (id) {
      const lines = await ask('lines', { id });
      if (opened.id === id) takeLines(id, lines);
      if (chatOf(id)?.unread && isSeen()) {
        await ask('read', { id });
        chatOf(id)!.unread = 0;
      }
    }
    say(hasGone ? 'This conversation no longer exists.' : '');
    show();
  } catch (error) {
    if (error instanceof Trouble && error.status === 401) return signIn();
    // a service may answer anything, and a bad answer must not end the asking for good
    if (!(error instanceof Trouble)) reportError(error);
    clearTimeout(again);
    again = setTimeout(refresh, AGAIN_MS);
    say(error instanceof Trouble ? error.message : 'The service sent an unexpected response. Trying again…', true);
  }
}

// A chat that is shown without a visible window is read by nobody.
const isSeen = () => document.visibilityState === 'visible' && innerWidth > 0;

/** Earlier lines that were fetched already stay. */
function takeLines(id: string, now: Line[]): void {
  const [first] = now;
  const { lines } = opened;
  const overlaps = first && lines.some((line) => line.id === first.id);
  if (!overlaps) opened.hasEarlier = now.length === MOST_LINES;
  opened.lines = overlaps ? [...lines.filter((line) => line.id < first.id), ...now] : now;
  opened.areLinesHere = true;
  const marks = now.flatMap(({ sent }) => sent ?? []);
  for (const line of arrived) if (marks.includes(line.mark)) arrived.delete(line);
  unsent.drop(id, marks);
}

export function signIn(): void {
  void navigator.setAppBadge?.(0)?.catch(() => {});
  frame?.publishConversations?.({ conversations: [], activeConversationId: null, complete: true, loaded: true });
  const service = location.hostname.replace(/^chat\./, '');
  const link = make('a', {
    className: 'button',
    href: `https://${service}/oauth`,
    target: '_blank',
    textContent: 'Sign in',
  });
  main.replaceChildren(
    make('div', { className: 'empty' }, make('p', { textContent: 'Sign in to write to others.' }), link),
  );
}

/** Asks again whenever the service says that something is new. */
export function follow(): void {
  const news = new EventSource('/chats/news');
  news.onmessage = refresh; // also called each time the connection is there again
  news.onerror = () => {
    if (known.me) say('No connection. Trying again…');
    // The service refuses the connection while nobody is signed in, for example. The browser does not try again by itself then.
    if (news.readyState === EventSource.CLOSED) setTimeout(follow, AGAIN_MS);
  };
}
