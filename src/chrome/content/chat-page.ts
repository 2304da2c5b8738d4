/** A page with the chat app, and the messages to and from it. */
import { CHAT_HERE, type FromChat, type ToChat } from '../../shared/chat.ts';
import { leavesNoPage } from '../../shared/load-failure.ts';
import { ask, tell } from '../host/vantle.ts';
import { settings } from '../state/boot-record.ts';
import type { CreateGuestView, GuestView } from './guest-view.ts';

export type ChatEars = {
  /** True: a chat document has loaded and so far knows only how it should look. False: the document is gone. */
  here(isHere: boolean): void;
  said(channel: FromChat, payload: unknown): void;
  /** The chat page is unreachable or has crashed. */
  failed?(): void;
  /** The page shows another document; `isChat` is false if it isn't the chat's. */
  went?(isChat: boolean): void;
};

const pages = new Map<number, ChatPage>();
let isHearing = false;

export class ChatPage {
  readonly view: GuestView;
  readonly #ears: ChatEars;
  readonly #ends = new AbortController();
  #isHere = false;

  /** `place` is in the document and stays there. `path` is relative to the chat's root. */
  constructor(create: CreateGuestView, place: HTMLElement, path: string, ears: ChatEars) {
    hear();
    this.#ears = ears;
    this.view = create({ url: settings().chatUrl + path, tabId: `chat:${path || 'home'}` });
    this.view.on('attached', () => {
      pages.set(this.view.id, this);
      void tell('chat-follow', { webContentsId: this.view.id });
    });
    this.view.on('load-failed', (failure) => leavesNoPage(failure) && ears.failed?.());
    const { origin } = new URL(settings().chatUrl);
    this.view.on('navigate', ({ url, inPage, mainFrame }) => {
      if (mainFrame && !inPage) ears.went?.(URL.parse(url)?.origin === origin);
    });
    this.view.on('crashed', () => ears.failed?.());
    // A server's error page comes from the same address but isn't the chat.
    this.view.on('dom-ready', () => {
      const status = "performance.getEntriesByType('navigation')[0]?.responseStatus";
      this.view.run(status).then(
        (code) => Number(code) >= 400 && ears.failed?.(),
        () => {}, // the page is already gone
      );
    });
    place.append(this.view.element);
    const look = new MutationObserver(() => this.#showLook());
    look.observe(document.documentElement, { attributeFilter: ['data-theme'] });
    this.#ends.signal.addEventListener('abort', () => look.disconnect());
  }

  /** Sends a message to the chat page. Resolves to false if it was not delivered. */
  async say(channel: ToChat, payload: unknown): Promise<boolean> {
    return (await ask('chat-tell', { webContentsId: this.view.id, channel, payload })) === true;
  }

  hear(channel: FromChat | typeof CHAT_HERE, payload: unknown): void {
    if (channel !== CHAT_HERE) return this.#ears.said(channel, payload);
    this.#isHere = payload === true;
    this.#showLook();
    this.#ears.here(this.#isHere);
  }

  /** Returns the page to the chat from wherever it has navigated. */
  startAgain(): void {
    this.view.load(settings().chatUrl);
  }

  close(): void {
    this.#ends.abort();
    if (pages.get(this.view.id) === this) pages.delete(this.view.id);
    this.view.dispose();
  }

  #showLook(): void {
    if (!this.#isHere) return;
    const root = document.documentElement;
    // Dialogs have a raised background.
    const colour = this.view.element.closest('[role=dialog]') ? '--raise' : '--bg';
    const frame = getComputedStyle(root).getPropertyValue(colour).trim();
    const theme = root.dataset.theme === 'dark' ? 'dark' : 'light';
    void this.say('quib-browser:chat-context', {
      embedded: true,
      theme,
      conversationPicker: true,
      ...(frame && { frame }),
    });
  }
}

function hear(): void {
  if (isHearing) return;
  isHearing = true;
  vantle.onChatSaid(({ webContentsId, channel, payload }) => pages.get(webContentsId)?.hear(channel, payload));
}
