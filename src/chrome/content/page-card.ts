/** The card that holds the pages. It is in the document before the frame is drawn around it, so that the first page can already load. */
import { isChromeFlush, sidebarWidth } from '../../shared/chrome-config.ts';
import { giveSidebar } from '../ui/sidebar-room.ts';
import { bootRecord } from '../state/boot-record.ts';
import type { ChromeState } from '../state/types.ts';
import { cardInsets } from './card-geometry.ts';
import './content.css';
import { openFirstGuest } from './guest-element.ts';
import { watchRoom } from './page-room.ts';

export function pageCard(): HTMLElement {
  let card = document.querySelector<HTMLElement>('.content-card');
  if (card) return card;
  card = document.createElement('main');
  card.className = 'content-card';
  card.dataset.tabHost = 'webview';
  const pages = document.createElement('div');
  pages.className = 'guests';
  watchRoom(pages);
  card.append(pages);
  document.body.prepend(card);
  return card;
}

/** The pages themselves, each in its own frame. */
export const pagesIn = (within: HTMLElement): HTMLElement => within.firstElementChild as HTMLElement;

export function openFirstPage(): void {
  const { first } = bootRecord();
  if (!first) return;
  const { config, panel, fullscreen } = first;
  const state = { config, fullscreenTabId: null, ui: { panel, fullscreen, revealSide: null } };
  giveSidebar(sidebarWidth(config));
  const place = pageCard();
  Object.assign(place.style, cardInsets(state as ChromeState));
  place.classList.toggle('flush', isChromeFlush(state as ChromeState));
  openFirstGuest();
}
