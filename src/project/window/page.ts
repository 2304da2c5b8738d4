/** A project window: our own title bar, and below it first what the window is waiting for, and then the client. */
import { createGuestView } from '../../chrome/content/guest-element.ts';
import type { GuestView } from '../../chrome/content/guest-view.ts';
import { mayEnd, mayObject } from '../../chrome/content/page-work.ts';
import '../../chrome/fonts.css';
import '../../chrome/theme.css';
import '../../chrome/ui/ui.css';
import '../../chrome/content/content.css';
import './page.css';
import { STATE_CHANNEL, WISH_CHANNEL, type WindowState, type WindowWish } from '../window-wire.ts';

const wish = (what: WindowWish) => document.dispatchEvent(new CustomEvent(WISH_CHANNEL, { detail: what }));
const element = (id: string) => document.getElementById(id)!;
for (const id of ['minimize', 'maximize', 'again'] as const) element(id).addEventListener('click', () => wish(id));
element('reload').addEventListener('click', () => wish('again'));
element('close').addEventListener('click', () => void leave());

let client: GuestView | null = null;

declare global {
  /** Called by the program when a shortcut closes the window. */
  var leaveWindow: () => Promise<void>;
}
globalThis.leaveWindow = leave;
/** Closes the window, asking first if the client could lose something. */
async function leave(): Promise<void> {
  if (!client || (await mayEnd(client))) wish('close');
}
// The desktop may also close the window, and then the same prompt comes first.
addEventListener('beforeunload', (event) => {
  if (!client || !mayObject(client)) return;
  event.preventDefault();
  void leave();
});

document.addEventListener(STATE_CHANNEL, (event) => {
  const { palette, dark, message, problem, canTryAgain, notice, url, painted } = JSON.parse(
    (event as CustomEvent<string>).detail,
  ) as WindowState;
  const root = document.documentElement;
  root.dataset.theme = dark ? 'dark' : 'light';
  const colours = {
    bg: palette.bgPrimary,
    panel: palette.bgPanel,
    raise: palette.bgSecondary,
    line: palette.border,
    ink: palette.textPrimary,
    fg: palette.textPrimary,
    dim: palette.textSecondary,
    orange: palette.accent,
  };
  for (const [name, colour] of Object.entries(colours)) root.style.setProperty(`--${name}`, colour);

  element('notice').textContent = notice && `${notice} Copy what you have not saved, then reload.`;
  element('reload').style.display = notice ? '' : 'none';

  const note = document.querySelector('section')!;
  note.hidden = painted && !problem;
  note.style.display = note.hidden ? 'none' : '';
  note.querySelector('i')!.style.display = problem ? 'none' : '';
  element('message').textContent = problem ? '' : message;
  element('problem').textContent = problem;
  element('again').style.display = problem && canTryAgain ? '' : 'none';
  if (url && !client) openClient(url);
  if (note.hidden && client && document.activeElement === document.body) client.element.focus();
});
wish('ready');

function openClient(url: string): void {
  const view = createGuestView({ url, tabId: '' });
  client = view;
  const frame = document.createElement('div');
  frame.className = 'guest-frame';
  frame.append(view.element);
  document.querySelector('main')!.prepend(frame);
  // Tells the windows of several projects apart, in the desktop's list of windows too.
  view.on('title', (title) => {
    document.title = title || 'Quib Vantle';
    document.querySelector('header span')!.textContent = document.title;
  });
  view.on('closed', () => {
    frame.remove();
    if (client === view) client = null;
  });
}
