/** Links to a mail or a call open the user's own program: after a press of theirs, and one question for each press. */
import type { Contents, Platform } from '../../platform/index.ts';
import { type Contact, isForPages, readContact } from '../../shared/contact-address.ts';
import type { ShellPart } from '../shell/context.ts';

/** As long as the engine lets a press speak for what follows it. */
const PRESS_MS = 5000;

export function outsideLinks({ dialogs, system }: Platform): ShellPart {
  const presses = new WeakMap<Contents, number>();
  const follow = (page: Contents) => {
    page.on('input', () => void presses.set(page, Date.now()));
    page.on('outside', (url) => void open(page, url));
  };

  const open = async (page: Contents, url: string) => {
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
  };

  return {
    name: 'outside links',
    guestAttached: (_context, guest) => follow(guest),
    popupOpened: (_context, popup) => follow(popup),
    refusesWindow(_context, opener, { url }) {
      if (!url || isForPages(url)) return false;
      void open(opener, url);
      return true;
    },
  };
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
