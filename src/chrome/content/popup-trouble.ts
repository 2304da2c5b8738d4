/** Says in a popup why its page can't be opened, in place of the engine's error page. The popup's header shows the address. */
import { leavesNoPage } from '../../shared/load-failure.ts';
import { openedByKeyboard } from '../ui/overlay/focus.ts';
import type { GuestView } from './guest-view.ts';
import { giveKeyboard } from './keyboard/focus.ts';
import { mayResend } from './page-trouble.ts';
import { wordsFor } from './trouble-words.ts';

export function showPopupTrouble(popup: GuestView, frame: HTMLElement): void {
  let card: HTMLElement | null = null;
  popup.on('load-failed', (failure) => {
    if (!leavesNoPage(failure)) return;
    const hadKeyboard = frame.contains(document.activeElement);
    card?.remove();
    const trouble = { kind: 'failed', ...failure } as const;
    card = makeCard(wordsFor(trouble), async () => {
      if (await mayResend(popup, trouble)) popup.reload();
    });
    frame.append(card);
    if (hadKeyboard) card.querySelector('button')?.focus({ focusVisible: openedByKeyboard() });
  });
  popup.on('navigate', ({ mainFrame }) => {
    if (!mainFrame || !card) return;
    const hadKeyboard = card.contains(document.activeElement);
    card.remove();
    card = null;
    if (hadKeyboard) giveKeyboard(popup.element);
  });
}

function makeCard([title, detail]: [string, string], reload: () => void): HTMLElement {
  const make = <Tag extends keyof HTMLElementTagNameMap>(tag: Tag, className: string, ...inside: (Node | string)[]) => {
    const element = Object.assign(document.createElement(tag), { className });
    element.append(...inside);
    return element;
  };
  const button = make('button', 'button primary', 'Reload');
  button.type = 'button';
  button.addEventListener('click', reload);
  const text = make(
    'div',
    'trouble-text',
    make('h1', '', title),
    make('p', '', detail),
    make('div', 'trouble-ways', button),
  );
  const card = make('section', 'trouble', text);
  card.role = 'alert';
  return card;
}
