/**
 * Email, phone, and other links that open another program. They need a click by the user, and ask one question for each click. A page
 * that was opened for such a link, such as a meeting page, can ask once without a click.
 */
import type { Contents } from '../../platform/index.ts';
import { type Contact, isForPages, readContact, readOutside } from '../../shared/contact-address.ts';
import type { ProgramQuestion } from '../../shared/guest-wire.ts';
import { shortSiteName } from '../../shared/site-name.ts';
import type { Shell } from '../shell/index.ts';

/** How long a click or key press counts, which is as long as in the engine. */
const PRESS_MS = 5000;
const LONGEST = 200;

/** When each page last got a click or key press; 0 once that has led to a question. */
const presses = new WeakMap<Contents, number>();
/**
 * Closes the question from a page's last link. It goes with its page, and the next one replaces it, since people click again when a machine
 * is slow.
 */
const questions = new WeakMap<Contents, AbortController>();

export function followOutsideLinks(shell: Shell, page: Contents): void {
  page.on('input', () => void presses.set(page, Date.now()));
  page.on('outside', (url) => void open(shell, page, url));
}

/** Opens the address outside the browser if it is not for pages. Such an address needs no browser window. */
export function refusesOutsideLink(shell: Shell, opener: Contents, url: string): boolean {
  if (!url || isForPages(url)) return false;
  void open(shell, opener, url);
  return true;
}

async function open(shell: Shell, page: Contents, url: string): Promise<void> {
  if (page.resting) return;
  const contact = readContact(url);
  const isNew = !presses.has(page) && !contact;
  const isPressed = Date.now() - (presses.get(page) ?? 0) < PRESS_MS;
  if (!isPressed && !isNew) return;
  presses.set(page, 0);
  const { dialogs, system, windows } = shell.platform;
  questions.get(page)?.abort();
  const over = new AbortController();
  questions.set(page, over);
  const signal = AbortSignal.any([over.signal, page.closed]);
  using watched = new DisposableStack();
  // The engine may load the same page again, since it replaces it with an error if it can't open the link.
  let current = page.url;
  watched.defer(
    page.on('committed', ({ mainFrame, sameDocument, url: next }) => {
      if (mainFrame && sameDocument) current = next;
      else if (mainFrame && next !== current) over.abort();
    }),
  );
  const ask = async (question: ProgramQuestion) => {
    // Don't interrupt users who have kept typing since the click: an Enter meant for the text must not confirm anything.
    await windows.untilPause();
    if (signal.aborted) return false;
    const answer = page.ask('program', question, signal);
    if (answer) return (await answer) === true;
    const { button, ...box } = question;
    const choice = button ? { buttons: [button, 'Cancel'], defaultId: 1, cancelId: 1 } : {};
    const type = button ? 'question' : 'info';
    const how = { type, parent: page.window, manner: 'beside', signal } as const;
    return (await dialogs.messageBox({ ...box, ...choice, ...how })) === 0;
  };
  const say = (message: string, detail: string) => ask({ message, detail });

  if (contact) {
    const { message, button, missing } = words(contact);
    if (await ask({ message, button }))
      await system
        .openContact(contact.address)
        .catch(() => say(missing, 'This computer has none, or does not know which one to use.'));
    return;
  }
  const outside = readOutside(url);
  if (!outside) return;
  const { scheme, address } = outside;
  const program = await system.programFor(scheme);
  if (signal.aborted) return;
  if (program === null)
    return void (await say(
      `No program on this computer opens “${scheme}:” links.`,
      'Install the program that the link is for, then try again.',
    ));
  const detail = `${shortSiteName(page.url)} has a link for it: ${shorten(address)}`;
  if (await ask({ message: `Open ${program}?`, detail, button: `Open ${program}` }))
    await system.openOutside(address).catch((error: Error) => say(`${program} could not be opened.`, error.message));
}

const words = ({ kind, to }: Contact) =>
  kind === 'mail'
    ? {
        message: `Write ${to ? `to ${shorten(to)} ` : ''}in your mail program?`,
        button: 'Open mail program',
        missing: 'No mail program could be opened.',
      }
    : {
        message: `Call ${to} with your phone program?`,
        button: 'Open phone program',
        missing: 'No phone program could be opened.',
      };

const shorten = (text: string): string => (text.length > LONGEST ? `${text.slice(0, LONGEST)}…` : text);
