/** What a page asks for through its element: new windows, permissions, and answers to its questions. */
import { LEAVE_QUESTION, RELOAD_QUESTION } from '../../shared/guest-reports.ts';
import type { GuestRequest } from '../../shared/guest-wire.ts';
import type { TimedKey } from '../../shared/page-key.ts';
import { askOverPage, askToLeave } from './page-dialog.ts';

type NewWindowEvent = Event & {
  window: { attach(element: HTMLElement): void; discard(): void };
  targetUrl: string;
  windowOpenDisposition: string;
  initialWidth: number;
  initialHeight: number;
};
type DialogEvent = Event & {
  messageType: string;
  messageText: string;
  url: string;
  defaultPromptText?: string;
  dialog: { ok(response?: string): void; cancel(): void };
};
type PermissionEvent = Event & {
  permission: string;
  url?: string;
  origin?: string;
  request: { allow(): void; deny(): void };
};
type Guest = {
  readonly element: HTMLElement;
  readonly token: string;
  isThere(): boolean;
  press(key: TimedKey): void;
  tell(message: GuestRequest): void;
  /** Whether the page itself asked the question, rather than a frame in it. */
  isAsking(text: string): Promise<boolean>;
};

/** A page that calls for attention in a loop has to wait. */
const MOST_UNSEEN = 10;

export class PageWishes {
  /** Set for a page whose tab was closed: it gets nothing. */
  rests = false;
  readonly #guest: Guest;
  /** Windows that the page wants to open, until the main process has decided. */
  readonly #windows = new Map<number, NewWindowEvent['window']>();
  /** The page's permission requests, until they are answered. */
  readonly #permissions = new Map<number, PermissionEvent['request']>();
  #last = 0;
  /** Settles with the page's last question so far. */
  #answered: Promise<unknown> = Promise.resolve();
  /** Messages of a hidden page that nobody has seen yet. */
  #unseen = 0;
  /** The address that the page shows, as the engine reports it, in order with the questions. */
  #committed = '';

  constructor(guest: Guest) {
    this.#guest = guest;
    const { element } = guest;
    element.addEventListener('loadcommit', (event) => {
      const { url, isTopLevel } = event as Event & { url: string; isTopLevel: boolean };
      if (isTopLevel) this.#committed = url;
    });
    // An endless loop of questions outlasts its element for a moment. Chromium 156 crashes the whole window if such a late one is answered.
    const hear = (name: string, act: (event: Event) => unknown) =>
      element.addEventListener(name, (event) => {
        event.preventDefault();
        if (guest.isThere()) act(event);
      });
    hear('permissionrequest', (event) => this.#permission(event as PermissionEvent));
    hear('dialog', (event) => this.#question(event as DialogEvent));
    hear('newwindow', (event) => this.#window(event as NewWindowEvent));
  }

  answerPermission({ id, allow }: { id: number; allow: boolean }): void {
    const wish = this.#permissions.get(id);
    this.#permissions.delete(id);
    if (allow) wish?.allow();
    else wish?.deny();
  }

  takeWindow(number: number): NewWindowEvent['window'] | undefined {
    const window = this.#windows.get(number);
    this.#windows.delete(number);
    return window;
  }

  #permission(event: PermissionEvent): void {
    const { permission, url, origin, request } = event;
    // a user who clicks a file and closes the tab right away still wants the file
    if (this.rests && permission !== 'download') return request.deny();
    this.#permissions.set(++this.#last, request);
    this.#guest.tell(['permission', this.#guest.token, this.#last, { permission, url: url ?? origin ?? '' }]);
  }

  async #question(event: DialogEvent): Promise<void> {
    const { messageType: kind, messageText: text, url, defaultPromptText: initial = '', dialog } = event;
    if (this.rests) return dialog.cancel();
    // Like other browsers, we show no questions from other sites' frames. An "about:" address doesn't say whose frame asks; the main
    // process knows.
    const { element } = this.#guest;
    const [from, page] = [URL.parse(url), URL.parse(this.#committed)];
    const isOwn = await this.#guest.isAsking(text).catch(() => false);
    if (!isOwn || (page && from?.protocol !== 'about:' && from?.origin !== page.origin)) return dialog.cancel();
    // an unanswered question would withhold keys from all other pages in the window
    if (this.rests || !this.#guest.isThere()) return dialog.cancel();
    const reloads = text === RELOAD_QUESTION;
    const isLeaving = kind === 'confirm' && (reloads || text === LEAVE_QUESTION);
    // The site's other pages share the process and would stand still, with nothing to be seen there. So a message of a hidden page does not
    // hold the page, and stays until somebody sees it.
    const isUnseen = kind === 'alert' && this.#unseen < MOST_UNSEEN && !element.checkVisibility();
    if (isUnseen) {
      this.#unseen++;
      dialog.ok();
    }
    const ask = async () => {
      if (isLeaving) return (await askToLeave(element, { url, reloads })) ? '' : null;
      const press = isUnseen ? undefined : (typed: TimedKey) => this.#guest.press(typed);
      return askOverPage(element, { kind, text, url, initial, press, isUnseen });
    };
    const asked = this.#answered.then(() => (this.rests || !this.#guest.isThere() ? null : ask()));
    this.#answered = asked;
    const answer = await asked;
    // The page may hold the only copy, such as the name of a marker on a map.
    if (kind === 'prompt' && answer?.trim() && answer !== initial) this.#guest.tell(['written', this.#guest.token]);
    if (isUnseen) this.#unseen--;
    else if (answer === null) dialog.cancel();
    else dialog.ok(answer);
  }

  #window(event: NewWindowEvent): void {
    const { window, targetUrl: url, windowOpenDisposition: disposition } = event;
    if (this.rests) return window.discard();
    this.#windows.set(++this.#last, window);
    const { initialWidth: width, initialHeight: height } = event;
    this.#guest.tell(['new-window', this.#guest.token, this.#last, { url, disposition, width, height }]);
  }
}
