// The chat: conversations of the people on this service. Inside the browser `quibBrowser` carries messages between it and the
// frame around it, which then lists the conversations itself.
import { make } from '/-/app.js';

const frame = globalThis.quibBrowser;
const PATIENCE_MS = 20_000;
const AGAIN_MS = 5000;
const SAME_BREATH_MS = 5 * 60_000;
const MOST_LISTED = 24;

let known = { me: null, people: [], chats: [] };
let openId = null;
// Set when the user has just opened a conversation in order to write in it.
let isWanted = false;
let lines = [];
let areLinesHere = false;

class Trouble extends Error {}

/**
 * Has the browser show notices of messages that come while the chat is closed. Everybody gets them as long as the browser runs. For
 * somebody who has written a message the browser also listens without a window, so that no answer is missed. Other browsers have no
 * such way.
 */
const hearNews = (given) =>
  void globalThis.QuibNative?.invoke('push.register', given).then(
    () => (hearsNews = true),
    () => {},
  );
let hearsNews = false;

async function ask(command, given = {}) {
  const body = JSON.stringify(given);
  let response;
  try {
    response = await fetch(`/chats/${command}`, {
      method: 'POST',
      headers: { 'content-type': 'application/json' },
      body,
      signal: AbortSignal.timeout(PATIENCE_MS),
      // A message that was just sent goes out though its writer closes the chat at once. The engine takes only short ones along.
      keepalive: command === 'say' && body.length < 10_000,
    });
  } catch {
    throw new Trouble('The service does not answer. Try again in a moment.');
  }
  const answer = await response.json().catch(() => undefined);
  if (response.ok && answer !== undefined) return answer;
  throw Object.assign(new Trouble(answer?.error ?? 'The service gave no proper answer. Try again in a moment.'), {
    status: response.status,
  });
}

/** Asks who is signed in, who else there is, and for the conversations. */
async function askAll() {
  const all = await ask('all');
  if (all?.me && Array.isArray(all.chats) && Array.isArray(all.people)) return all;
  throw new Trouble('The service gave no proper answer. Try again in a moment.');
}

const stored = (key, nothing) => {
  try {
    return JSON.parse(localStorage.getItem(key)) ?? nothing;
  } catch {
    return nothing;
  }
};

// What was written but not sent, and pages that came from the browser. Drafts outlive the panel, and belong to one person.
const drafts = {
  key: (id) => `draft:${known.me?.id}:${id ?? ''}`,
  of(id) {
    return stored(this.key(id), {});
  },
  keep(id, draft) {
    if (draft.text || draft.share) localStorage.setItem(this.key(id), JSON.stringify(draft));
    else localStorage.removeItem(this.key(id));
  },
};

// Messages that were sent and are not known to have arrived. Each has a mark, by which the service knows a second try.
const unsent = {
  key: (id) => `unsent:${known.me?.id}:${id}`,
  of(id) {
    return stored(this.key(id), []);
  },
  add(id, line) {
    localStorage.setItem(this.key(id), JSON.stringify([...this.of(id), line]));
  },
  drop(id, marks) {
    const left = this.of(id).filter(({ mark }) => !marks.includes(mark));
    if (left.length > 0) localStorage.setItem(this.key(id), JSON.stringify(left));
    else localStorage.removeItem(this.key(id));
  },
};
/** Messages that have arrived, until they stand in the list of their conversation. */
let arrived = [];
/** Conversations to which a message is on its way from here. */
const sending = new Set();
/** Why the last try failed, by conversation. */
const refusals = new Map();

const ICONS = {
  back: 'm15 18-6-6 6-6',
  more: 'M5 12h.01M12 12h.01M19 12h.01',
  add: 'M5 12h14M12 5v14',
  away: 'M18 6 6 18M6 6l12 12',
};
function iconButton(icon, label, onclick, className = '') {
  const button = make('button', {
    type: 'button',
    className: `icon ${className}`,
    title: label,
    ariaLabel: label,
    onclick,
  });
  button.innerHTML = `<svg viewBox="0 0 24 24" aria-hidden="true"><path d="${ICONS[icon]}"/></svg>`;
  return button;
}

function plate(seed, name) {
  let hash = 0;
  for (const character of seed) hash = (Math.imul(hash, 33) + character.charCodeAt(0)) >>> 0;
  const letter =
    name
      .replace(/[^\p{L}\p{N}]/gu, '')
      .charAt(0)
      .toUpperCase() || '?';
  const element = make('i', { className: 'plate', textContent: letter, ariaHidden: 'true' });
  element.style.background = `hsl(${hash % 360} 48% 42%)`;
  return element;
}

const nameOf = (id) => (id === known.me.id ? 'You' : (known.people.find((one) => one.id === id)?.name ?? 'Somebody'));
const chatOf = (id) => known.chats.find((chat) => chat.id === id);
const byDefault = (a, b) => Number(b.pinned) - Number(a.pinned);

/** The last words of a conversation, in one line. */
function lastWords({ id, last }) {
  const left = sending.has(id) ? undefined : unsent.of(id).at(-1);
  if (left) return `Not sent: ${left.text || left.share?.title}`.replaceAll('\n', ' ');
  return last && `${last.by === known.me.id ? 'You: ' : ''}${last.text}`.replaceAll('\n', ' ');
}

// What the frame lists, and the number on the app's icon.
function publish() {
  frame?.publishConversations?.({
    conversations: known.chats
      .toSorted(byDefault)
      .slice(0, MOST_LISTED)
      .map((chat) => ({
        id: chat.id,
        title: chat.title,
        unread: chat.unread,
        ...(chat.pinned && { pinned: true }),
        lastMessage: lastWords(chat) ?? '',
      })),
    activeConversationId: openId,
    complete: known.chats.length <= MOST_LISTED,
    loaded: true,
  });
}

const body = document.body;
const trouble = make('p', { className: 'trouble', role: 'status' });
const nav = make('nav', { ariaLabel: 'Conversations' });
const main = make('main');
const say = (text = '', isRed = false) => {
  trouble.textContent = text;
  trouble.classList.toggle('red', isRed);
};
const attempt = async (work) => {
  try {
    say();
    return await work();
  } catch (error) {
    if (!(error instanceof Trouble)) throw error;
    say(error.message, true);
    return null;
  }
};

// ---- Conversations

function chatRow(chat, onclick) {
  const { id, title, unread } = chat;
  const row = make(
    'button',
    { type: 'button', className: 'chat', onclick },
    plate(id, title),
    make(
      'span',
      {},
      make('b', { className: 'cut', dir: 'auto', textContent: title }),
      make('small', {
        className: 'cut',
        dir: 'auto',
        textContent: lastWords(chat) ?? 'Nothing here yet',
      }),
    ),
  );
  row.setAttribute('aria-current', id === openId);
  if (unread)
    row.append(make('i', { className: 'count', textContent: unread > 99 ? '99+' : unread, title: `${unread} unread` }));
  return row;
}

function pageCard({ title, url, excerpt, picture, ratio }, { source = picture, drop } = {}) {
  const link = make('a', { href: url, target: '_blank', rel: 'noopener', dir: 'auto', textContent: title });
  const card = make(
    'div',
    { className: `page ${drop ? 'draft' : ''}` },
    link,
    make('small', { className: 'cut', textContent: url }),
  );
  const part = (name, element) => {
    const box = make('div', { className: 'part' }, element);
    if (drop) box.append(iconButton('away', `Leave out the ${name}`, () => drop(name)));
    card.append(box);
  };
  if (drop) card.append(iconButton('away', 'Leave out the page', () => drop('page')));
  if (excerpt) part('text', make('blockquote', { dir: 'auto' }, ...withLinks(excerpt)));
  if (source) {
    const image = make('img', { src: source, alt: `Picture of ${title}` });
    if (ratio) image.style.aspectRatio = ratio; // what lies below must not move when the picture comes
    part('picture', image);
  }
  return card;
}

function drawList() {
  const add = iconButton('add', 'New chat', () => showForm('new-chat', drawNew));
  const rows = known.chats.toSorted(byDefault).map((chat) => chatRow(chat, () => open(chat.id)));
  nav.replaceChildren(
    make('div', { className: 'head' }, make('h1', { textContent: 'Chats' }), add),
    make('div', { className: 'scrolls' }, ...rows),
  );
}

const dayOf = (at) => {
  const day = new Date(at);
  const days = Math.round((new Date().setHours(0, 0, 0, 0) - new Date(at).setHours(0, 0, 0, 0)) / 86_400_000);
  if (days < 2) return days === 0 ? 'Today' : 'Yesterday';
  return day.toLocaleDateString('en', { weekday: 'short', day: 'numeric', month: 'short' });
};

const LINK = /(https?:\/\/[^\s<>"]*[^\s<>"'.,:;!?)\]])/;
const withLinks = (words) =>
  words
    .split(LINK)
    .map((part, index) =>
      index % 2 ? make('a', { href: part, target: '_blank', rel: 'noopener', textContent: part }) : part,
    );

function lineRows({ id: chatId, kind }, some, last) {
  // In a conversation of two, the other person's picture has the colour of the conversation.
  const seedOf = (by) => (kind === 'pair' && by !== known.me.id ? chatId : by);
  let day = last && dayOf(last.at);
  let before = last?.by ? last : null;
  return some.flatMap((line) => {
    const { id, by, at, text, share, hasPicture } = line;
    const rows = [];
    if (dayOf(at) !== day) {
      day = dayOf(at);
      rows.push(make('small', { className: 'day', textContent: day }));
      before = null;
    }
    if (by === null) {
      before = null;
      return [...rows, make('p', { className: 'note', textContent: text })];
    }
    const goesOn = before?.by === by && at - before.at < SAME_BREATH_MS;
    before = line;
    const said = make('div');
    if (!goesOn)
      said.append(
        make(
          'header',
          {},
          make('b', { className: 'cut', dir: 'auto', textContent: nameOf(by) }),
          make('time', { textContent: new Date(at).toLocaleTimeString([], { hour: 'numeric', minute: '2-digit' }) }),
        ),
      );
    if (text) said.append(make('p', { dir: 'auto' }, ...withLinks(text)));
    if (share) said.append(pageCard(share, { source: hasPicture && `/chats/picture/${id}` }));
    return [
      ...rows,
      make(
        'div',
        { className: `line ${goesOn ? 'more' : ''}` },
        ...(goesOn ? [] : [plate(seedOf(by), nameOf(by))]),
        said,
      ),
    ];
  });
}

const said = make('div', { ariaLive: 'polite' });
const waiting = make('div', { role: 'status' });
const list = make('div', { id: 'lines', className: 'scrolls' }, said, waiting);
let isAtEnd = true;
list.onscroll = () => {
  isAtEnd = list.scrollHeight - list.scrollTop - list.clientHeight < 40;
};
const stayAtEnd = () => {
  if (isAtEnd) list.scrollTop = list.scrollHeight;
};
new ResizeObserver(stayAtEnd).observe(list);
list.addEventListener('load', stayAtEnd, true); // a picture has got its height

// New lines come below the others, which are not drawn again: somebody may be reading or copying there.
let drawn = { chatId: null, lines: [] };
function drawLines(chat) {
  const isSame = drawn.chatId === chat.id && drawn.lines[0]?.id === lines[0]?.id;
  const last = isSame ? drawn.lines.at(-1) : undefined;
  if (drawn.chatId !== chat.id) isAtEnd = true;
  drawn = { chatId: chat.id, lines };
  if (last) {
    const index = lines.findIndex(({ id }) => id === last.id);
    said.append(...lineRows(chat, lines.slice(index + 1), last));
    drawUnsent(chat.id);
    return stayAtEnd();
  }
  const hello = chat.kind === 'self' ? 'What you write here only you can read.' : `Say hello to ${chat.title}.`;
  const empty = areLinesHere
    ? make('p', { className: 'empty', textContent: hello })
    : make('p', { className: 'empty later', textContent: 'Loading messages…' });
  const toEnd = list.scrollHeight - list.scrollTop;
  said.replaceChildren(
    ...(hasEarlier ? [make('p', { className: 'note' }, earlier)] : []),
    ...(lines.length ? lineRows(chat, lines) : [empty]),
  );
  drawUnsent(chat.id);
  list.scrollTop = isAtEnd ? list.scrollHeight : list.scrollHeight - toEnd;
}

function drawUnsent(id) {
  const left = unsent.of(id);
  const isGoing = sending.has(id);
  const takeBack = (line) => {
    const draft = drafts.of(id);
    if (line.share && draft.share) return say('Send or leave out the other page first.', true);
    const words = [line.text, draft.text].filter(Boolean).join('\n');
    drafts.keep(id, { text: words, share: line.share ?? draft.share });
    unsent.drop(id, [line.mark]);
    drawUnsent(id);
    drawDraft();
    text.focus();
  };
  const again = make('button', { type: 'button', textContent: 'Send again', onclick: () => deliver(id) });
  waiting.replaceChildren(
    ...[...arrived.filter((line) => line.id === id), ...left].map((line) =>
      make(
        'div',
        { className: 'unsent' },
        make(
          'div',
          {},
          ...(line.text ? [make('p', { dir: 'auto', textContent: line.text })] : []),
          ...(line.share ? [pageCard({ ...line.share, picture: line.share.screenshot?.dataUrl })] : []),
        ),
        ...(isGoing || line.id ? [] : [iconButton('away', 'Take it back into the field', () => takeBack(line))]),
      ),
    ),
  );
  if (left.length === 0) return;
  if (isGoing) waiting.append(make('p', { className: 'dim later', textContent: 'Sending…' }));
  else waiting.append(make('p', { className: 'red' }, `Not sent. ${refusals.get(id)?.message ?? ''} `, again));
}

/** Sends the waiting messages of a conversation in the order of writing, each once the one before has arrived. */
async function deliver(id) {
  const show = () => {
    if (id !== main.dataset.chat) return;
    drawUnsent(id);
    stayAtEnd();
  };
  if (sending.has(id)) return show(); // the delivery that is under way takes the new messages too
  sending.add(id);
  refusals.delete(id);
  show();
  try {
    for (let line = unsent.of(id)[0]; line; line = unsent.of(id)[0]) {
      const { screenshot, ...page } = line.share ?? {};
      const share = line.share && { ...page, picture: screenshot?.dataUrl };
      await ask('say', { id, text: line.text, share, sent: line.mark });
      if (!lines.some(({ sent }) => sent === line.mark)) arrived.push({ ...line, id });
      unsent.drop(id, [line.mark]);
      hearNews();
      void refresh();
    }
  } catch (error) {
    if (!(error instanceof Trouble)) reportError(error);
    const isRefused = error.status >= 400 && error.status < 500;
    const message = isRefused ? error.message : 'It goes as soon as the service answers again.';
    refusals.set(id, { message, isRefused });
  }
  sending.delete(id);
  show();
  publish();
}

// The service hands out so many lines at once.
const MOST_LINES = 500;
let hasEarlier = false;
const earlier = make('button', { type: 'button', textContent: 'Earlier messages' });
earlier.onclick = async () => {
  const id = openId;
  earlier.disabled = true;
  const before = await attempt(() => ask('lines', { id, before: lines[0].id }));
  earlier.disabled = false;
  if (!before || id !== openId) return;
  hasEarlier = before.length === MOST_LINES;
  lines = [...before, ...lines];
  isAtEnd = false;
  drawn = { chatId: id, lines: [] };
  drawLines(chatOf(id));
};
/** The service takes no more in one message. */
const LONGEST = 4000;
const tooLong = ({ length }) =>
  `That is too long for one message: ${length.toLocaleString('en')} characters, and ${LONGEST.toLocaleString('en')} fit.`;
const text = make('textarea', { rows: 1, dir: 'auto', ariaLabel: 'Message' });
const send = make('button', { className: 'main', textContent: 'Send' });
const attached = make('div');
const composer = make('form', { className: 'composer' }, attached, make('div', { className: 'write' }, text, send));
/** The conversation whose field is on the screen: another one may have been chosen already. */
const writtenTo = () => main.dataset.chat;
text.oninput = () => {
  const draft = { ...drafts.of(writtenTo()), text: text.value };
  drafts.keep(writtenTo(), draft);
  send.disabled = !text.value.trim() && !draft.share;
};
text.onkeydown = (event) => {
  if (event.key !== 'Enter' || event.shiftKey || event.isComposing) return;
  event.preventDefault();
  composer.requestSubmit();
};
composer.onsubmit = (event) => {
  event.preventDefault();
  const id = writtenTo();
  const { share } = drafts.of(id);
  const words = text.value.trim();
  if (!words && !share) return;
  if (words.length > LONGEST) return say(tooLong(words), true);
  const picture = attached.querySelector('img');
  if (picture?.naturalWidth) share.ratio = picture.naturalWidth / picture.naturalHeight;
  unsent.add(id, { mark: crypto.randomUUID(), text: words, share });
  drafts.keep(id, {});
  isAtEnd = true;
  drawDraft();
  text.focus();
  void deliver(id);
};

function drawDraft() {
  const id = writtenTo();
  const draft = drafts.of(id);
  text.value = draft.text ?? '';
  const drop = (part) => {
    const { excerpt, screenshot, ...page } = draft.share;
    const share =
      part === 'page'
        ? undefined
        : { ...page, ...(part !== 'text' && { excerpt }), ...(part !== 'picture' && { screenshot }) };
    drafts.keep(id, { ...drafts.of(id), share });
    drawDraft();
  };
  const { share } = draft;
  attached.replaceChildren(...(share ? [pageCard({ ...share, picture: share.screenshot?.dataUrl }, { drop })] : []));
  text.placeholder = share
    ? 'Add a few words'
    : `Write to ${chatOf(id)?.kind === 'self' ? 'yourself' : chatOf(id)?.title}`;
  send.disabled = !draft.text?.trim() && !share;
}

function drawOpen() {
  const chat = chatOf(openId);
  body.classList.toggle('open', Boolean(chat));
  if (!chat) return drawNoneOpen();
  if (!main.contains(composer) || main.dataset.chat !== openId) {
    main.dataset.chat = openId;
    main.replaceChildren(make('div', { className: 'head' }), trouble, list, composer);
    drawDraft();
  }
  if (isWanted) text.focus();
  isWanted = false;
  const others = chat.kind === 'group' ? `${chat.people.length + 1} people` : '';
  main.firstChild.replaceChildren(
    iconButton('back', 'All chats', () => open(null), 'back'),
    make('h1', { className: 'cut', textContent: chat.title, title: chat.people.map(({ name }) => name).join(', ') }),
    make('small', { textContent: others }),
    iconButton('more', 'Conversation settings', () => showForm('settings', () => drawSettings(chat.id))),
  );
  drawLines(chat);
}

// Without an open conversation. When a page is to be passed on, this is where the user says to whom.
function drawNoneOpen() {
  delete main.dataset.chat;
  const { share } = drafts.of(null);
  const drop = () => {
    drafts.keep(null, {});
    draw();
  };
  const isListed = share || body.classList.contains('picked');
  const rows = known.chats.toSorted(byDefault).map((chat) => chatRow(chat, () => open(chat.id)));
  const start = make('button', {
    type: 'button',
    textContent: 'New chat',
    onclick: () => showForm('new-chat', drawNew),
  });
  body.classList.toggle('open', Boolean(share));
  main.replaceChildren(
    make('div', { className: 'head' }, make('h1', { textContent: share ? 'Who should see this page?' : 'Chats' })),
    trouble,
    ...(share
      ? [make('div', { className: 'place' }, pageCard({ ...share, picture: share.screenshot?.dataUrl }, { drop }))]
      : []),
    isListed
      ? make('div', { className: 'scrolls' }, ...rows, make('p', { className: 'empty' }, start))
      : make('p', { className: 'empty', textContent: openId ? 'Opening…' : 'Choose a conversation.' }),
  );
}

// The form that lies over the conversation for a while: for a new one, or for the settings of this one.
let form = null;
function showForm(name, drawForm) {
  form = name;
  body.classList.add('form', 'open', name);
  drawForm();
}
function leaveForm() {
  body.classList.remove('form', form);
  form = null;
  delete main.dataset.chat;
  draw();
}

const draw = () => {
  // The frame cannot list so many conversations.
  body.classList.toggle('many', known.chats.length > MOST_LISTED);
  drawList();
  if (!form) drawOpen();
};

// A chat that is shown without a visible window is read by nobody.
const isSeen = () => document.visibilityState === 'visible' && innerWidth > 0;

/** The address names the open conversation, so that notices about it lead to this page, and none is needed while it is in sight. */
function setOpen(id) {
  openId = id;
  history.replaceState(null, '', id ? `/#${id}` : '/');
}

async function open(id) {
  const { share } = drafts.of(null);
  if (id && share) {
    drafts.keep(id, { ...drafts.of(id), share });
    drafts.keep(null, {});
    delete main.dataset.chat;
  }
  if (id !== openId) {
    lines = [];
    areLinesHere = false;
    hasEarlier = false;
  }
  setOpen(id);
  isWanted = id !== null;
  if (form) leaveForm();
  else if (known.me) {
    draw(); // what is written from now on is for this conversation
    publish();
  }
  await refresh();
}

/** Earlier lines that were fetched already stay. */
function takeLines(now) {
  const [first] = now;
  const overlaps = first && lines.some(({ id }) => id === first.id);
  if (!overlaps) hasEarlier = now.length === MOST_LINES;
  lines = overlaps ? [...lines.filter(({ id }) => id < first.id), ...now] : now;
  areLinesHere = true;
  const marks = now.flatMap(({ sent }) => sent ?? []);
  arrived = arrived.filter(({ mark }) => !marks.includes(mark));
  unsent.drop(openId, marks);
}

let again;
let turn = Promise.resolve();
let next = null;
/**
 * Asks the service for what is new. The requests run one after the other, so that an older answer never comes last. While one waits
 * for its turn, further callers share it.
 */
function refresh() {
  next ??= turn = turn.then(() => {
    next = null;
    return look();
  });
  return next;
}

async function look() {
  let hasGone = false;
  try {
    known = await askAll();
    for (const { id, last } of known.chats) {
      // The last message of the conversation is one of ours, whose answer never came. It has arrived, and so has what was written
      // before it.
      const marks = last?.sent ? unsent.of(id).map(({ mark }) => mark) : [];
      unsent.drop(id, marks.slice(0, marks.indexOf(last?.sent) + 1));
    }
    if (openId && !chatOf(openId)) {
      setOpen(null);
      hasGone = true;
    }
    const id = openId;
    if (id) {
      const now = await ask('lines', { id });
      if (openId === id) takeLines(now);
      if (chatOf(id).unread && isSeen()) {
        await ask('read', { id });
        chatOf(id).unread = 0;
      }
    }
    say(hasGone ? 'This conversation no longer exists.' : '');
    draw();
    if (!hearsNews) hearNews({ onlyWhileRunning: true }); // first, since a page that nobody sees may be closed once the frame has its list
    publish(); // the frame now hands over what was typed meanwhile, since there is a field for it
    const unread = known.chats.reduce((sum, chat) => sum + chat.unread, 0);
    void navigator.setAppBadge?.(unread)?.catch(() => {}); // an account without this app has no icon to mark
    for (const [id, { isRefused }] of refusals) if (!isRefused) void deliver(id);
  } catch (error) {
    if (error.status === 401) return signIn();
    // a service may answer anything, and a bad answer must not end the asking for good
    if (!(error instanceof Trouble)) reportError(error);
    clearTimeout(again);
    again = setTimeout(refresh, AGAIN_MS);
    say(error instanceof Trouble ? error.message : 'The service gave no proper answer. Trying again…', true);
  }
}

function signIn() {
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

function follow(hear) {
  const news = new EventSource('/chats/news');
  news.onmessage = hear; // also called each time the connection is there again
  news.onerror = () => {
    if (known.me) say('No connection. Trying again…');
    // The service refuses the connection while nobody is signed in, for example. The browser does not try again by itself then.
    if (news.readyState === EventSource.CLOSED) setTimeout(() => follow(hear), AGAIN_MS);
  };
}

// ---- A new conversation

function drawNew() {
  const sent = crypto.randomUUID();
  const people = known.people.map(({ id, name }) => {
    const box = make('input', { type: 'checkbox', value: id, onchange: update });
    return make(
      'label',
      { className: 'who' },
      plate(id, name),
      make('span', { className: 'cut', textContent: name }),
      box,
    );
  });
  const title = make('input', {
    placeholder: 'Name of the group',
    ariaLabel: 'Name of the group',
    maxLength: 80,
    hidden: true,
  });
  const words = make('textarea', { placeholder: 'First message', ariaLabel: 'First message', dir: 'auto', rows: 1 });
  const start = make('button', { className: 'main', textContent: 'Start', disabled: true });
  const chosen = () => [...fields.querySelectorAll('input:checked')].map(({ value }) => value);
  function update() {
    title.hidden = chosen().length < 2;
    start.disabled = chosen().length === 0 || !words.value.trim();
  }
  words.oninput = update;
  words.onkeydown = (event) => {
    if (event.key !== 'Enter' || event.shiftKey || event.isComposing) return;
    event.preventDefault();
    if (!start.disabled) fields.requestSubmit();
  };
  const fields = make(
    'form',
    { style: 'display: contents' },
    make('div', { className: 'scrolls' }, ...people, title),
    make('footer', {}, words, start),
  );
  let id = null;
  fields.onsubmit = async (event) => {
    event.preventDefault();
    const first = words.value;
    if (first.length > LONGEST) return say(tooLong(first), true);
    start.disabled = true;
    const done = await attempt(async () => {
      id ??= await ask('start', { people: chosen(), title: title.hidden ? '' : title.value });
      await ask('say', { id, text: first, sent });
      return true;
    });
    start.disabled = false;
    if (!done) return;
    hearNews();
    // What the user typed while the first message was on its way goes into the new conversation.
    const more = words.value.startsWith(first) ? words.value.slice(first.length).trim() : words.value;
    if (more) drafts.keep(id, { text: more });
    if (!isAlone) return open(id);
    frame?.publishCreatedConversation?.(id);
    if (!isFramed) location.assign(`/#${id}`);
  };
  const nobody = make('div', { className: 'empty' }, make('p', { textContent: 'Nobody else is on this service yet.' }));
  nobody.append(
    make('p', { className: 'dim', textContent: 'Add another account in the browser, and write to each other.' }),
  );
  main.replaceChildren(head('New chat'), trouble, ...(people.length ? [fields] : [nobody]));
  if (people.length !== 1) return fields.querySelector('input')?.focus();
  people[0].querySelector('input').checked = true;
  words.focus();
}

// ---- Settings of a conversation

function drawSettings(id) {
  const chat = chatOf(id);
  if (!chat) {
    main.replaceChildren(
      head('Settings'),
      make('p', { className: 'empty', textContent: 'This conversation no longer exists.' }),
    );
    return null;
  }
  const change = (work) => async () => {
    const all = await attempt(async () => {
      await work();
      return askAll();
    });
    if (!all) return;
    known = all;
    const [typed, from, to] = [title.value, title.selectionStart, title.selectionEnd];
    const isTyping = document.activeElement === title;
    const drawnAnew = drawSettings(id);
    if (!isTyping || !drawnAnew) return;
    drawnAnew.value = typed;
    drawnAnew.focus();
    drawnAnew.setSelectionRange(from, to);
  };
  const isSelf = chat.kind === 'self';
  const title = make('input', {
    value: chat.named,
    placeholder: chat.title,
    ariaLabel: 'Name',
    maxLength: 80,
    disabled: isSelf,
  });
  title.onchange = change(() => ask('change', { id, title: title.value }));
  const pinned = make('input', { type: 'checkbox', checked: chat.pinned });
  pinned.onchange = change(() => ask('pin', { id, pinned: pinned.checked }));
  const isIn = new Set(chat.people.map((one) => one.id));
  const person = ({ id: who, name }, ...rest) =>
    make(
      'div',
      { className: 'who row' },
      plate(who, name),
      make('span', { className: 'cut grow', textContent: name }),
      ...rest,
    );
  const others = isSelf ? [] : known.people.filter((one) => !isIn.has(one.id));
  const heading = (textContent) => make('h2', { textContent });
  main.replaceChildren(
    head(chat.title),
    trouble,
    make(
      'div',
      { className: 'scrolls' },
      heading('Name'),
      title,
      make('label', { className: 'who' }, make('span', { className: 'cut', textContent: 'Keep at the top' }), pinned),
      ...(isSelf ? [] : [heading('People'), person({ id: known.me.id, name: `${known.me.name} (you)` })]),
      ...chat.people.map((one) => person(one)),
      ...(others.length ? [heading('Add')] : []),
      ...others.map((one) =>
        person(
          one,
          make('button', {
            type: 'button',
            textContent: 'Add',
            ariaLabel: `Add ${one.name}`,
            onclick: change(() => ask('change', { id, add: [one.id] })),
          }),
        ),
      ),
    ),
  );
  return title;
}

let isFramed = false;
// The frame or an address has asked for this form alone.
let isAlone = false;
const head = (title) =>
  make(
    'div',
    { className: 'head' },
    iconButton('back', 'Back', () => (isAlone ? location.assign('/') : leaveForm()), 'back'),
    make('h1', { className: 'cut', textContent: title }),
  );

// ---- The frame around us

const ACTIONS = {
  pin: (id) => ask('pin', { id, pinned: true }),
  unpin: (id) => ask('pin', { id, pinned: false }),
  remove: (id) => ask('remove', { id }),
};
const SEEN_SHARES = 'shares';

/** A share may be handed over twice when its first answer was lost. */
function take(share) {
  const seen = JSON.parse(localStorage.getItem(SEEN_SHARES) ?? '[]');
  if (seen.includes(share.id)) return;
  if (!known.me) throw new Error('Nobody is signed in.'); // the frame offers to try again
  drafts.keep(null, { share });
  localStorage.setItem(SEEN_SHARES, JSON.stringify([...seen.slice(-49), share.id]));
  setOpen(null);
  draw();
  publish();
}

/** A phone hands a page over in the chat's address. */
const SHARED = '#quib-browser-share?';
const addressed = () => (location.hash.startsWith(SHARED) ? null : location.hash.slice(1) || null);
function takeAddressed() {
  if (!location.hash.startsWith(SHARED) || !known.me) return;
  const { id, title, url, excerpt } = Object.fromEntries(new URLSearchParams(location.hash.slice(SHARED.length)));
  if (id && /^https?:$/.test(URL.parse(url)?.protocol)) take({ id, title: title || url, url, excerpt });
}

frame?.onContext?.(({ theme, frame: colour, conversationPicker, embedded }) => {
  const { style } = document.documentElement;
  style.colorScheme = theme;
  if (colour) style.setProperty('--bg', colour);
  isFramed = embedded === true && Boolean(frame.publishConversations);
  body.classList.toggle('framed', isFramed);
  body.classList.toggle('picked', conversationPicker === true);
});

main.append(trouble, make('p', { className: 'empty later', textContent: 'Loading…' })); // the service may take its time
body.append(nav, main);
const [, place, wanted] = location.pathname.split('/');
const view =
  place === 'new-chat' ? drawNew : place === 'settings' ? () => drawSettings(decodeURIComponent(wanted)) : null;
if (view) {
  isAlone = true;
  body.classList.add('form', 'alone', place);
  try {
    known = await askAll();
    view();
  } catch (error) {
    if (error.status === 401) signIn();
    else main.replaceChildren(make('p', { className: 'empty', textContent: error.message }));
  }
} else {
  openId = addressed();
  isWanted = openId !== null; // whoever comes from a notice is about to answer
  frame?.onSelectConversation?.(open); // before the list is drawn, which would flash up in a frame that lists the conversations itself
  // A notice may lead to a conversation while the list is on its way.
  addEventListener('hashchange', () => (location.hash.startsWith(SHARED) ? takeAddressed() : open(addressed())));
  await refresh();
  takeAddressed();
  follow(refresh);
  addEventListener('visibilitychange', refresh);
  frame?.onShare?.(take);
  frame?.onAction?.(async ({ type, conversationId }) => {
    if (type === 'new') return showForm('new-chat', drawNew);
    const result = { type, conversationId };
    try {
      await ACTIONS[type](conversationId);
      await refresh();
      frame.publishActionResult({ ...result, ok: true });
    } catch (error) {
      frame.publishActionResult({ ...result, ok: false, error: error.message });
    }
  });
}
