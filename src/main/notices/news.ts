/** News for the user: a quiet card in the window in front, and a notice of the desktop while another program is there. */
import type { Window } from '../../platform/index.ts';
import type { Identity } from '../identities/index.ts';
import { bringToFront, type Shell, tell } from '../shell/index.ts';
import { PUSH_OPEN_ACTION, pushToast, toastClicks } from './toasts.ts';

export type News = {
  /** Whose words these are. It is shown, whatever they say. */
  from: string;
  title: string;
  body: string;
  silent?: boolean;
  buttons?: { id: string; label: string }[];
  /** With the id of a button, or null for the news itself. */
  clicked?(button: string | null): void;
  closed?(): void;
};

/** No desktop shows more, and who writes to the user may write what they like. */
const LONGEST = 1000;
const MOST_BUTTONS = 4;

/** The result takes it away again. */
export async function showNews(shell: Shell, identity: Identity, news: News): Promise<() => void> {
  const { notifications } = shell.platform;
  const title = (news.title || news.from).slice(0, LONGEST);
  const body = [news.from !== title && news.from, news.body.slice(0, LONGEST)].filter(Boolean).join('\n');
  const buttons = (news.buttons ?? []).slice(0, MOST_BUTTONS);
  const windows = shell.windows.ofIdentity(identity.id);
  const inFront = windows.find(({ focused }) => focused);
  if (inFront || !notifications.supported) {
    const window = inFront ?? windows[0];
    return window ? showCard(shell, window, { ...news, title, body, buttons }, !!inFront) : () => {};
  }
  const note = await notifications.show({ title, body, silent: news.silent, actions: buttons });
  const click = (button: string | null) => {
    comeToFront(shell, identity);
    news.clicked?.(button);
  };
  note.on('clicked', () => click(null));
  note.on('action', click);
  note.on('closed', () => news.closed?.());
  return () => note.close();
}

function showCard(
  shell: Shell,
  window: Window,
  { from, title, body, buttons = [], clicked, closed }: News,
  isSeen: boolean,
): () => void {
  const toast = pushToast({ title, body, action: from }, true)!;
  toast.actions = [...(toast.actions ?? []), ...buttons];
  if (!isSeen) toast.lifetime = 'sticky'; // there is nobody yet to read it
  const clicks = toastClicks.of(shell);
  clicks.register(toast.id, (action) => {
    if (action === PUSH_OPEN_ACTION) clicked?.(null);
    else if (buttons.some(({ id }) => id === action)) clicked?.(action);
    closed?.();
  });
  void tell(window, 'vantle:toast', toast);
  return () => {
    clicks.forget(toast.id);
    void tell(window, 'vantle:toast-dismiss', { id: toast.id });
  };
}

export function comeToFront(shell: Shell, { id }: Identity): void {
  const windows = shell.windows.ofIdentity(id);
  const window = windows.find((one) => one === shell.windows.active()) ?? windows[0];
  if (window) bringToFront(window, shell.env);
}

/** The page that news lead to: one that is open already, or a new tab. Anything but a web address leads nowhere. */
export function openPage(shell: Shell, identity: Identity, address: string): void {
  const url = URL.parse(address);
  if (!url || !/^https?:$/.test(url.protocol)) return;
  const open = identity.session.contents().find((page) => page.window && !page.destroyed && page.url === url.href);
  if (open?.window) {
    bringToFront(open.window, shell.env);
    return open.show();
  }
  const windows = shell.windows.ofIdentity(identity.id);
  const window = windows.find((one) => one === shell.windows.active()) ?? windows[0];
  if (!window) return void shell.openUnifiedShell({ externalUrl: url.href });
  shell.contextOf(window)?.send('vantle:new-tab', { url: url.href, background: false });
  bringToFront(window, shell.env);
}
