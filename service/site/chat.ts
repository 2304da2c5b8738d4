/**
 * The chat: conversations between the people on this service. Inside the browser, `quibBrowser` carries messages between the chat and
 * the frame around it, which then lists the conversations itself.
 */
import { kept, make } from './app.ts';
import { chatRow, iconButton, pageCard } from './chat/elements.ts';
import { drawNew, drawSettings } from './chat/forms.ts';
import { frame, MOST_LISTED, noticesWhileRunning, publish } from './chat/frame.ts';
import { drawLines } from './chat/lines.ts';
import { follow, onNews, refresh, signIn } from './chat/news.ts';
import { list, main, nav, trouble } from './chat/screen.ts';
import { ask, askAll, Trouble } from './chat/service.ts';
import { chatOf, drafts, inOrder, known, opened, type Page, refusals, setOpen } from './chat/state.ts';
import { composer, deliver, drawDraft, focusField } from './chat/writing.ts';
import type { Chat } from '../chats.ts';

const { body } = document;
/** Whether the user has just opened a conversation to write in it. */
let isWanted = false;
/** The form that temporarily covers the conversation. */
let form: 'new-chat' | 'settings' | null = null;
let isFramed = false;

// ---- Drawing

function draw(): void {
  // More conversations than the frame can list.
  body.classList.toggle('many', known.chats.length > MOST_LISTED);
  nav.replaceChildren(
    make('div', { className: 'head' }, make('h1', { textContent: 'Chats' }), iconButton('add', 'New chat', showNew)),
    make('div', { className: 'scrolls' }, ...chatRows()),
  );
  if (form) return;
  const chat = chatOf(opened.id);
  if (chat) drawOpen(chat);
  else drawNoneOpen();
}

const chatRows = () => inOrder().map((chat) => chatRow(chat, () => open(chat.id)));

function drawOpen(chat: Chat): void {
  body.classList.add('open');
  if (!main.contains(composer) || main.dataset.chat !== chat.id) {
    main.dataset.chat = chat.id;
    main.replaceChildren(make('div', { className: 'head' }), trouble, list, composer);
    drawDraft();
  }
  if (isWanted) focusField();
  isWanted = false;
  const others = chat.kind === 'group' ? `${chat.people.length + 1} people` : '';
  main.firstElementChild!.replaceChildren(
    iconButton('back', 'All chats', () => open(null), 'back'),
    make('h1', { className: 'cut', textContent: chat.title, title: chat.people.map(({ name }) => name).join(', ') }),
    make('small', { textContent: others }),
    iconButton('more', 'Conversation settings', () => showForm('settings', () => drawSettings(chat.id, leaveForm))),
  );
  drawLines(chat);
}

/** If a page is being shared, the user picks the recipient here. */
function drawNoneOpen(): void {
  delete main.dataset.chat;
  const { share } = drafts.of(null);
  const drop = () => {
    drafts.keep(null, {});
    draw();
  };
  const isListed = share || body.classList.contains('picked');
  const start = make('button', { type: 'button', textContent: 'New chat', onclick: showNew });
  body.classList.toggle('open', Boolean(share));
  main.replaceChildren(
    make(
      'div',
      { className: 'head' },
      // the list next to it already has that title
      ...(isListed ? [make('h1', { textContent: share ? 'Who should see this page?' : 'Chats' })] : []),
    ),
    trouble,
    ...(share ? [make('div', { className: 'place' }, pageCard(share, { drop }))] : []),
    isListed
      ? make('div', { className: 'scrolls' }, ...chatRows(), make('p', { className: 'empty' }, start))
      : make('p', { className: 'empty', textContent: opened.id ? 'Opening…' : 'Choose a conversation.' }),
  );
}

function showForm(name: NonNullable<typeof form>, drawForm: () => void): void {
  form = name;
  body.classList.add('form', 'open', name);
  drawForm();
}
const showNew = () => showForm('new-chat', () => drawNew(leaveForm, open));
function leaveForm(): void {
  if (form) body.classList.remove('form', form);
  form = null;
  delete main.dataset.chat;
  draw();
}

async function open(id: string | null): Promise<void> {
  const { share } = drafts.of(null);
  if (id && share) {
    drafts.keep(id, { ...drafts.of(id), share });
    drafts.keep(null, {});
    delete main.dataset.chat;
  }
  setOpen(id);
  isWanted = id !== null;
  if (form) leaveForm();
  else if (known.me) {
    draw(); // from now on, typed text belongs to this conversation
    publish();
  }
  await refresh();
}

onNews(() => {
  draw();
  noticesWhileRunning(); // first, since a hidden page may be closed once the frame has its list
  publish(); // there is a field now, so the frame passes on what was typed in the meantime
  const unread = known.chats.reduce((sum, chat) => sum + chat.unread, 0);
  void navigator.setAppBadge?.(unread)?.catch(() => {}); // fails if the account does not have this app, so there is no icon to badge
  for (const [id, { isRefused }] of refusals) if (!isRefused) void deliver(id);
});

// ---- The surrounding frame

const ACTIONS = {
  pin: (id: string) => ask('pin', { id, pinned: true }),
  unpin: (id: string) => ask('pin', { id, pinned: false }),
  remove: (id: string) => ask('remove', { id }),
};

/** A share may be delivered twice if the first response was lost. */
function take(share: Page): void {
  const seen = kept<string[]>('shares', []);
  if (seen.value.includes(share.id)) return;
  if (!known.me) throw new Error('Nobody is signed in.'); // the frame offers to retry
  drafts.keep(null, { share });
  seen.value = [...seen.value.slice(-49), share.id];
  seen.save();
  setOpen(null);
  draw();
  publish();
}

/** Phones share a page through the chat's address. */
const SHARED = '#quib-browser-share?';
const addressed = () => (location.hash.startsWith(SHARED) ? null : location.hash.slice(1) || null);
function takeAddressed(): void {
  if (!location.hash.startsWith(SHARED) || !known.me) return;
  const { id, title, url = '', excerpt } = Object.fromEntries(new URLSearchParams(location.hash.slice(SHARED.length)));
  if (id && /^https?:$/.test(URL.parse(url)?.protocol ?? ''))
    take({ id, title: title || url, url, ...(excerpt && { excerpt }) });
}

frame?.onContext?.(({ theme, frame: colour, conversationPicker, embedded }) => {
  const { style } = document.documentElement;
  style.colorScheme = theme;
  if (colour) style.setProperty('--bg', colour);
  isFramed = embedded === true && Boolean(frame?.publishConversations);
  body.classList.toggle('framed', isFramed);
  body.classList.toggle('picked', conversationPicker === true);
});

// ---- Start

main.append(trouble, make('p', { className: 'empty later', textContent: 'Loading…' })); // the service may take a while
body.append(nav, main);
const [, place, wanted = ''] = location.pathname.split('/');
if (place === 'new-chat' || place === 'settings') await showAlone(place);
else await showAll();

async function showAlone(name: 'new-chat' | 'settings'): Promise<void> {
  body.classList.add('form', 'alone', name);
  const leave = () => location.assign('/');
  const begun = (id: string) => {
    frame?.publishCreatedConversation?.(id);
    if (!isFramed) location.assign(`/#${id}`);
  };
  try {
    Object.assign(known, await askAll());
    if (name === 'new-chat') drawNew(leave, begun);
    else drawSettings(decodeURIComponent(wanted), leave);
  } catch (error) {
    if (error instanceof Trouble && error.status === 401) signIn();
    else main.replaceChildren(make('p', { className: 'empty', textContent: (error as Error).message }));
  }
}

async function showAll(): Promise<void> {
  opened.id = addressed();
  isWanted = opened.id !== null; // after clicking a notification, the user is about to reply
  frame?.onSelectConversation?.(open); // before the list is drawn, which would flash in a frame that lists the conversations itself
  // A notification may open a conversation while the list is still loading.
  addEventListener('hashchange', () => (location.hash.startsWith(SHARED) ? takeAddressed() : open(addressed())));
  await refresh();
  takeAddressed();
  follow();
  addEventListener('visibilitychange', refresh);
  frame?.onShare?.(take);
  frame?.onAction?.(async ({ type, conversationId }) => {
    if (type === 'new') return showNew();
    const result = { type, conversationId };
    try {
      await ACTIONS[type](conversationId);
      await refresh();
      frame?.publishActionResult?.({ ...result, ok: true });
    } catch (error) {
      frame?.publishActionResult?.({ ...result, ok: false, error: (error as Error).message });
    }
  });
}
