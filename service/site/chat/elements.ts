/** Elements that the chat uses in more than one place. */
import type { ChatShare } from '../../../src/shared/chat-share.ts';
import type { Chat } from '../../chats.ts';
import { make } from '../app.ts';
import { lastWords, opened } from './state.ts';

/**
 * Each value is SVG path data for the 24 by 24 box set up in `iconButton`. The keys are also the
 * type of its `icon` parameter.
 */
const ICONS = {
  back: 'm15 18-6-6 6-6',
  more: 'M4 12a1 1 0 1 0 2 0 1 1 0 1 0-2 0M11 12a1 1 0 1 0 2 0 1 1 0 1 0-2 0M18 12a1 1 0 1 0 2 0 1 1 0 1 0-2 0',
  add: 'M5 12h14M12 5v14',
  away: 'M18 6 6 18M6 6l12 12',
};
export function iconButton(icon: keyof typeof ICONS, label: string, onclick: () => void, className = '') {
  const button = make('button', {
    type: 'button',
    className: `icon ${className}`,
    title: label,
    ariaLabel: label,
    onclick,
  });
  // `innerHTML` parses what it is given, so only constants from `ICONS` belong in this string; the
  // label goes in through `make` instead.
  button.innerHTML = `<svg viewBox="0 0 24 24" aria-hidden="true"><path d="${ICONS[icon]}"/></svg>`;
  return button;
}

export function plate(seed: string, name: string): HTMLElement {
  let hash = 0;
  // `Math.imul` and `>>> 0` keep the hash a whole number below 2^32, so the hue below is never
  // negative. For the seed 'ab' it is 97, then 97 * 33 + 98 = 3299, and 3299 % 360 gives hue 59.
  // The name plays no part, so renaming keeps the colour.
  for (const character of seed) hash = (Math.imul(hash, 33) + character.charCodeAt(0)) >>> 0;
  // Punctuation, spaces and emoji are skipped: '(ann)' gives 'A', and a name without letters or
  // digits gives '?'.
  const letter =
    name
      .replace(/[^\p{L}\p{N}]/gu, '')
      .charAt(0)
      .toUpperCase() || '?';
  const element = make('i', { className: 'plate', textContent: letter, ariaHidden: 'true' });
  element.style.background = `hsl(${hash % 360} 48% 42%)`;
  return element;
}

export function chatRow(chat: Chat, onclick: () => void): HTMLElement {
  const { id, title, unread } = chat;
  const row = make(
    'button',
    { type: 'button', className: 'chat', onclick },
    plate(id, title),
    make(
      'span',
      {},
      make('b', { className: 'cut', dir: 'auto', textContent: title }),
      make('small', {
        className: 'cut',
        dir: 'auto',
        textContent: lastWords(chat) ?? 'Nothing here yet',
      }),
    ),
  );
  row.setAttribute('aria-current', String(id === opened.id));
  if (unread)
    row.append(
      make('i', { className: 'count', textContent: unread > 99 ? '99+' : String(unread), title: `${unread} unread` }),
    );
  return row;
}

/**
 * The last character may not be punctuation, so a full stop or bracket that ends a sentence stays
 * outside the link. The group makes `split` keep the links, at odd indexes even when the words
 * begin with one, because an empty string then comes first.
 */
const LINK = /(https?:\/\/[^\s<>"]*[^\s<>"'.,:;!?)\]])/;
export const withLinks = (words: string): (Node | string)[] =>
  words
    .split(LINK)
    .map((part, index) =>
      index % 2 ? make('a', { href: part, target: '_blank', rel: 'noopener', textContent: part }) : part,
    );

export type CardPart = 'page' | 'text' | 'picture';
type Shown = Omit<ChatShare, 'id'> & { ratio?: number };

/** A shared page. With `drop`, its parts can be removed. */
export function pageCard(
  { title, url, excerpt, screenshot, ratio }: Shown,
  { picture = screenshot?.dataUrl, drop }: { picture?: string | undefined; drop?: (part: CardPart) => void } = {},
): HTMLElement {
  const link = make('a', { href: url, target: '_blank', rel: 'noopener', dir: 'auto', textContent: title });
  const card = make(
    'div',
    { className: `page ${drop ? 'draft' : ''}` },
    link,
    make('small', { className: 'cut', textContent: url }),
  );
  const part = (name: CardPart, element: HTMLElement) => {
    const box = make('div', { className: 'part' }, element);
    if (drop) box.append(iconButton('away', `Remove the ${name}`, () => drop(name)));
    card.append(box);
  };
  if (drop) card.append(iconButton('away', 'Remove the page', () => drop('page')));
  if (excerpt) part('text', make('blockquote', { dir: 'auto' }, ...withLinks(excerpt)));
  // The default for `picture` also applies when a caller passes undefined, so the card then falls
  // back to the screenshot in the share itself.
  if (picture) {
    const image = make('img', { src: picture, alt: `Picture of ${title}` });
    if (ratio) image.style.aspectRatio = String(ratio); // keeps the content below from moving when the picture loads
    part('picture', image);
  }
  return card;
}
