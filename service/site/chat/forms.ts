/** The forms that cover the conversation: one to start a new one, and one for its settings. */
import { make } from '../app.ts';
import { iconButton, plate } from './elements.ts';
import { noticesAlways } from './frame.ts';
import { attempt, main, say, trouble } from './screen.ts';
import { ask, askAll, type Person, tooLong } from './service.ts';
import { chatOf, drafts, known, seedOf } from './state.ts';

const head = (title: string, leave: () => void) =>
  make(
    'div',
    { className: 'head' },
    iconButton('back', 'Back', leave, 'back'),
    make('h1', { className: 'cut', textContent: title }),
  );

/** `begun` is called with the new conversation once its first message has arrived. */
export function drawNew(leave: () => void, begun: (id: string) => void): void {
  // Made once per form, not per attempt, so a first message that is sent again after a failure
  // carries the same value.
  const sent = crypto.randomUUID();
  const people = known.people.map(({ id, name }) => {
    const box = make('input', { type: 'checkbox', value: id, onchange: update });
    return make(
      'label',
      { className: 'who' },
      plate(seedOf(id), name),
      make('span', { className: 'cut', textContent: name }),
      box,
    );
  });
  const title = make('input', {
    placeholder: 'Group name',
    ariaLabel: 'Group name',
    maxLength: 80,
    hidden: true,
  });
  const words = make('textarea', { placeholder: 'First message', ariaLabel: 'First message', dir: 'auto', rows: 1 });
  const start = make('button', { className: 'main', textContent: 'Start', disabled: true });
  const chosen = () => [...fields.querySelectorAll<HTMLInputElement>('input:checked')].map(({ value }) => value);
  // One ticked person and some text enable Start; a second tick also reveals the group name. Text
  // of only spaces counts as none.
  function update() {
    title.hidden = chosen().length < 2;
    start.disabled = chosen().length === 0 || !words.value.trim();
  }
  words.oninput = update;
  words.onkeydown = (event) => {
    // Shift+Enter makes a new line, and an Enter that confirms input-method text must not send the
    // message.
    if (event.key !== 'Enter' || event.shiftKey || event.isComposing) return;
    event.preventDefault();
    // Unlike `submit()`, `requestSubmit()` fires the submit event, which the handler below depends
    // on.
    if (!start.disabled) fields.requestSubmit();
  };
  const fields = make(
    'form',
    {},
    make('div', { className: 'scrolls' }, ...people, title),
    make('footer', {}, words, start),
  );
  // The form gets no box of its own, so its list and footer are laid out as if they were direct
  // children of `main`.
  fields.style.display = 'contents';
  // Kept outside the handler: if the conversation was started but its first message failed, the
  // next attempt skips `start` and does not create a second conversation.
  let id: string | null = null;
  fields.onsubmit = async (event) => {
    event.preventDefault();
    const first = words.value;
    const problem = tooLong(first);
    if (problem) return say(problem, true);
    start.disabled = true;
    const made = await attempt(async () => {
      // A name typed while several people were ticked is not sent once the field is hidden again.
      id ??= await ask('start', { people: chosen(), title: title.hidden ? '' : title.value });
      await ask('say', { id, text: first, sent });
      return id;
    });
    start.disabled = false;
    // After a failure the form stays as it is, with its text, so the user can press Start again.
    if (!made) return;
    noticesAlways();
    // Text typed while the first message was in flight becomes a draft in the new conversation.
    const more = words.value.startsWith(first) ? words.value.slice(first.length).trim() : words.value;
    // If 'hello' was sent and the field now holds 'hello there', 'there' is kept. If the beginning
    // was changed, the whole text is kept. This has to come before `begun`, which may open the
    // conversation and draw its draft.
    if (more) drafts.keep(made, { text: more });
    begun(made);
  };
  const nobody = make(
    'div',
    { className: 'empty' },
    make('p', { textContent: 'Nobody else uses this service yet.' }),
    make('p', { className: 'dim', textContent: 'Add another account in the browser, then write to each other.' }),
  );
  main.replaceChildren(head('New chat', leave), trouble, people.length ? fields : nobody);
  const box = fields.querySelector('input');
  if (people.length !== 1) return box?.focus();
  // Setting `checked` from code fires no change event, so `update` does not run here. That is
  // fine: the group name is already hidden, and Start stays disabled until typing triggers
  // `update`.
  box!.checked = true;
  words.focus();
}

/** Returns the field for the name, if there is one. */
export function drawSettings(id: string, leave: () => void): HTMLInputElement | null {
  const chat = chatOf(id);
  if (!chat) {
    main.replaceChildren(
      head('Settings', leave),
      make('p', { className: 'empty', textContent: 'This conversation no longer exists.' }),
    );
    return null;
  }
  // Builds an event handler that does the work, reloads everything and draws the form again from
  // the result. If either request fails, the form is not redrawn.
  const change = (work: () => Promise<unknown>) => async () => {
    const all = await attempt(async () => {
      await work();
      return askAll();
    });
    if (!all) return;
    // Filled in place, because the other modules hold this same object.
    Object.assign(known, all);
    // The redraw replaces the name field, so its text, selection and focus are read first.
    // Otherwise a reply that arrives while the user types would wipe out the typing.
    const [typed, from, to] = [title.value, title.selectionStart, title.selectionEnd];
    const isTyping = document.activeElement === title;
    const drawnAnew = drawSettings(id, leave);
    if (!isTyping || !drawnAnew) return;
    drawnAnew.value = typed;
    drawnAnew.focus();
    drawnAnew.setSelectionRange(from, to);
  };
  const isSelf = chat.kind === 'self';
  // The field holds only `named`; the title that the list shows is the placeholder, visible while
  // the field is empty.
  const title = make('input', {
    value: chat.named,
    placeholder: chat.title,
    ariaLabel: 'Name',
    maxLength: 80,
    disabled: isSelf,
  });
  // The change event comes when the user leaves the field or presses Enter, so there is no request
  // for each key.
  title.onchange = change(() => ask('change', { id, title: title.value }));
  const pinned = make('input', { type: 'checkbox', checked: chat.pinned });
  pinned.onchange = change(() => ask('pin', { id, pinned: pinned.checked }));
  const isIn = new Set(chat.people.map((one) => one.id));
  const person = ({ id: who, name }: Person, ...rest: HTMLElement[]) =>
    make(
      'div',
      { className: 'who row' },
      plate(seedOf(who), name),
      make('span', { className: 'cut grow', textContent: name }),
      ...rest,
    );
  const { me } = known;
  // Empty for a conversation with oneself, which also leaves out the 'Add' heading below.
  const others = isSelf ? [] : known.people.filter((one) => !isIn.has(one.id));
  const heading = (textContent: string) => make('h2', { textContent });
  main.replaceChildren(
    head(chat.title, leave),
    trouble,
    make(
      'div',
      { className: 'scrolls' },
      heading('Name'),
      title,
      make('label', { className: 'who' }, make('span', { className: 'cut', textContent: 'Pin to top' }), pinned),
      ...(isSelf || !me ? [] : [heading('People'), person({ id: me.id, name: `${me.name} (you)` })]),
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
