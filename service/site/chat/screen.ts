/** The fixed areas of the chat's page. */
import { make } from '../app.ts';
import { Trouble } from './service.ts';

export const nav = make('nav', { ariaLabel: 'Conversations' });
export const main = make('main');
export const trouble = make('p', { className: 'trouble', role: 'status' });

export function say(text = '', isRed = false): void {
  trouble.textContent = text;
  trouble.classList.toggle('red', isRed);
}

/** Null if it failed; the page then says why. */
export async function attempt<Result>(work: () => Promise<Result>): Promise<Result | null> {
  try {
    say();
    return await work();
  } catch (error) {
    if (!(error instanceof Trouble)) throw error;
    say(error.message, true);
    return null;
  }
}

/** The open conversation's messages, followed by those in flight. */
export const said = make('div', { ariaLive: 'polite' });
export const waiting = make('div', { role: 'status' });
export const list = make('div', { id: 'lines', className: 'scrolls' }, said, waiting);

let isAtEnd = true;
list.onscroll = () => {
  isAtEnd = list.scrollHeight - list.scrollTop - list.clientHeight < 40;
};
export const stayAtEnd = (): void => {
  if (isAtEnd) list.scrollTop = list.scrollHeight;
};
new ResizeObserver(stayAtEnd).observe(list);
list.addEventListener('load', stayAtEnd, true); // a picture has loaded and taken its height
/** Sets whether the list stays scrolled to the end. */
export const followEnd = (follows: boolean): void => {
  isAtEnd = follows;
};
/** Redraws the list without moving what the user is reading. */
export function inPlace(draw: () => void): void {
  const toEnd = list.scrollHeight - list.scrollTop;
  draw();
  list.scrollTop = list.scrollHeight - (isAtEnd ? 0 : toEnd);
}
