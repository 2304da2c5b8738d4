/** Asks the service for what is new. */
import type { Line } from '../../chats.ts';
import { make } from '../app.ts';
import { frame } from './frame.ts';
import { main, say } from './screen.ts';
import { ask, askAll, MOST_LINES, Trouble } from './service.ts';
import { arrived, chatOf, known, opened, setOpen, unsent } from './state.ts';

const AGAIN_MS = 5000;

let show = (): void => {};
/** Runs `work` after each refresh. */
export const onNews = (work: () => void): void => {
  show = work;
};

let again: ReturnType<typeof setTimeout>;
let turn = Promise.resolve();
let next: Promise<void> | null = null;
/** Requests run one at a time, so that a stale response never comes last. Callers share a request that has not started yet. */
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
      // If the conversation's last message is ours, it has arrived although we never got a response, and so have those before it.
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
    // the service may answer anything, and a bad response must not stop the polling for good
    if (!(error instanceof Trouble)) reportError(error);
    clearTimeout(again);
    again = setTimeout(refresh, AGAIN_MS);
    say(error instanceof Trouble ? error.message : 'The service sent an unexpected response. Trying again…', true);
  }
}

// An open chat in a hidden window does not count as read.
const isSeen = () => document.visibilityState === 'visible' && innerWidth > 0;

/** Keeps earlier lines that were already loaded. */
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

/** Refreshes whenever the service reports news. */
export function follow(): void {
  const news = new EventSource('/chats/news');
  news.onmessage = refresh; // also called after every reconnect
  news.onerror = () => {
    if (known.me) say('No connection. Trying again…');
    // The service refuses the connection when nobody is signed in, for example. The browser does not retry in that case.
    if (news.readyState === EventSource.CLOSED) setTimeout(follow, AGAIN_MS);
  };
}
