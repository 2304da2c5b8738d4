/**
 * Questions of one kind that pages ask. A window shows one at a time, and only while the page that asks is visible, so that the user
 * sees what the question is about. No question outlives its document, its page or its window.
 */
import type { Contents } from '../../platform/index.ts';
import type { ShellWindowContext } from '../shell/index.ts';

export type Question<Answer> = {
  readonly id: number;
  readonly owner: ShellWindowContext;
  readonly guest: Contents;
  readonly message: Record<string, unknown>;
  /** Questions of one identity with the same subject share an answer. */
  readonly subject: string;
  readonly answer: Promise<Answer>;
};
type Waiting<Answer> = Question<Answer> & { resolve(answer: Answer): void; watched: DisposableStack };
type Shown = Pick<Question<unknown>, 'id' | 'owner' | 'message'>;

type Options<Answer> = {
  refusal: Answer;
  show(question: Shown): void;
  hide(question: Shown): void;
  /** What the question must wait for; null if it can be shown now. */
  wait?(): Promise<void> | null;
  /** After this many refusals, a page can't ask again until it navigates. */
  mostRefusals?: number;
};

export class Questions<Answer> {
  readonly #waiting = new Map<number, Waiting<Answer>>();
  /** The question currently shown in each window. */
  readonly #shown = new Map<ShellWindowContext, Waiting<Answer>>();
  readonly #refusals = new WeakMap<Contents, number>();
  readonly #options: Options<Answer>;
  #lastId = 0;

  constructor(options: Options<Answer>) {
    this.#options = options;
  }

  /** `gone` aborts when the document that asks is gone, which can be a frame in the page. */
  ask(
    owner: ShellWindowContext,
    guest: Contents,
    message: Record<string, unknown>,
    { subject = '', gone }: { subject?: string; gone?: AbortSignal | undefined } = {},
  ): Question<Answer> {
    const { promise, resolve } = Promise.withResolvers<Answer>();
    const watched = new DisposableStack();
    const question: Waiting<Answer> = {
      id: ++this.#lastId,
      owner,
      guest,
      message,
      subject,
      answer: promise,
      resolve,
      watched,
    };
    if (gone?.aborted || this.#isTired(guest)) resolve(this.#options.refusal);
    else {
      const end = () => this.#settle([question], this.#options.refusal);
      this.#waiting.set(question.id, question);
      gone?.addEventListener('abort', end);
      watched.defer(() => gone?.removeEventListener('abort', end));
      watched.defer(guest.on('destroyed', end));
      watched.defer(guest.on('gone', end));
      watched.defer(guest.on('shown', () => this.#update(owner)));
      watched.defer(
        guest.on('navigation-start', ({ mainFrame, sameDocument }) => {
          if (mainFrame && !sameDocument) end();
        }),
      );
      watched.defer(owner.win.on('closed', end));
      this.#update(owner);
    }
    return question;
  }

  get(id: unknown): Question<Answer> | null {
    return this.#waiting.get(id as number) ?? null;
  }

  /** Applies the user's answer to all identical questions. */
  answer({ guest, owner, subject, id }: Question<Answer>, answer: Answer): void {
    const isSame = (other: Question<Answer>) =>
      other.id === id ||
      (subject !== '' && other.subject === subject && other.owner.contentSession === owner.contentSession);
    if (answer === this.#options.refusal) this.#noteRefusal(guest);
    const isAnswered = this.#isTired(guest)
      ? (other: Question<Answer>) => other.guest === guest || isSame(other)
      : isSame;
    this.#settle([...this.#waiting.values()].filter(isAnswered), answer);
  }

  refuse(test: (question: Question<Answer>) => boolean): void {
    this.#settle([...this.#waiting.values()].filter(test), this.#options.refusal);
  }

  /** Removes all of these questions before showing the next, so that none of them flashes up. */
  #settle(questions: Waiting<Answer>[], answer: Answer): void {
    for (const question of questions) {
      this.#waiting.delete(question.id);
      question.watched.dispose();
      question.resolve(answer);
    }
    for (const owner of new Set(questions.map((question) => question.owner))) this.#update(owner);
  }

  /** Shows the question again after its text changed or the chrome page reloaded. */
  showAgain(owner: ShellWindowContext): void {
    const question = this.#shown.get(owner);
    if (question) this.#options.show(question);
  }

  #update(owner: ShellWindowContext): void {
    const before = this.#shown.get(owner);
    const next = [...this.#waiting.values()].find((question) => question.owner === owner && question.guest.shown);
    if (next === before) return;
    if (next) this.#shown.set(owner, next);
    else this.#shown.delete(owner);
    if (owner.win.destroyed) return;
    if (before) this.#options.hide(before);
    if (next) this.#show(next);
  }

  #show(question: Waiting<Answer>): void {
    const wait = this.#options.wait?.();
    if (!wait) return this.#options.show(question);
    void wait.then(() => {
      if (this.#shown.get(question.owner) === question) this.#show(question);
    });
  }

  #isTired(guest: Contents): boolean {
    return (this.#refusals.get(guest) ?? 0) >= (this.#options.mostRefusals ?? Number.POSITIVE_INFINITY);
  }

  #noteRefusal(guest: Contents): void {
    const refusals = this.#refusals.get(guest) ?? 0;
    this.#refusals.set(guest, refusals + 1);
    if (refusals > 0) return;
    const off = guest.on('committed', ({ mainFrame, sameDocument }) => {
      if (!mainFrame || sameDocument) return;
      this.#refusals.delete(guest);
      off();
    });
  }
}
