/** Links to a mail or a call open the user's own program: after a press of theirs, and one question for each press. */
import type { Contents } from '../../platform/index.ts';
import { type Contact, isForPages, readContact } from '../../shared/contact-address.ts';
import type { Shell } from '../shell/index.ts';

/** As long as the engine lets a press speak for what follows it. */
const PRESS_MS = 5000;

const presses = new WeakMap<Contents, number>();

export function followOutsideLinks(shell: Shell, page: Contents): void {
  page.on('input', () => void presses.set(page, Date.now()));
  page.on('outside', (url) => void open(shell, page, url));
}

/** Such an address needs no window of ours. */
export function refusesOutsideLink(shell: Shell, opener: Contents, url: string): boolean {
  if (!url || isForPages(url)) return false;
  void open(shell, opener, url);
  return true;
}

async function open({ platform: { dialogs, system } }: Shell, page: Contents, url: string): Promise<void> {
  const contact = readContact(url);
  const isPressed = Date.now() - (presses.get(page) ?? 0) < PRESS_MS;
  if (!contact || !isPressed) return;
  presses.delete(page);
  const parent = page.window;
  const { message, button, missing } = words(contact);
  const answer = await dialogs.messageBox({
    type: 'question',
    message,
    buttons: [button, 'Cancel'],
    defaultId: 0,
    cancelId: 1,
    parent,
  });
  if (answer !== 0) return;
  await system
    .openContact(contact.address)
    .catch((error: Error) => dialogs.messageBox({ type: 'info', message: missing, detail: error.message, parent }));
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

const shorten = (text: string): string => (text.length > 200 ? `${text.slice(0, 200)}…` : text);
