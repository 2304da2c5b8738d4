/** Connects a page to its element: reports to the element what happens, and asks it for what only the element can do. */
import { GUEST_PORT, type GuestState } from '../../shared/guest-wire.ts';
import { PageGone } from '../errors.ts';
import type { Stacks } from '../../shared/past.ts';
import type { Draw } from './capture.ts';
import type { GuestElement, Page } from './page.ts';

export function linkElement(page: Page, owner: Page, token: string): void {
  let told: Stacks | null = null;
  const newStacks = () => (page.stacks === told ? {} : { stacks: (told = page.stacks) });
  const state = (): GuestState => ({
    ...newStacks(),
    url: page.url,
    canGoBack: page.canGoBack,
    canGoForward: page.canGoForward,
    loading: page.loading,
    touched: page.touched,
    written: page.written,
    posted: page.posted,
    isFile: page.isFile,
  });
  const tell = (event: string, payload: unknown = null) => owner.send(GUEST_PORT, event, token, payload, state());
  if (owner.kind === 'chrome') page.shown = false; // until the page's element reports that it is visible
  page.on('start-loading', () => tell('start-loading'));
  page.on('navigation-start', ({ mainFrame, sameDocument }) => {
    if (mainFrame && !sameDocument) tell('sets-out');
  });
  page.on('committed', ({ url, sameDocument, mainFrame, remembered, mimeType }) =>
    tell('navigate', {
      url,
      inPage: sameDocument,
      mainFrame,
      remembered,
      ...(mimeType === 'application/pdf' && { isPdf: true }),
    }),
  );
  page.on('input', ({ type }) => {
    if (type !== 'keyDown') tell('pressed');
  });
  page.on('written', () => tell('written'));
  page.on('dom-ready', () => tell('dom-ready'));
  page.on('title', (title) => tell('title', title));
  page.on('favicons', (icons) => tell('favicons', icons));
  page.on('failed-load', ({ code, url, mainFrame }) => tell('load-failed', { code, url, mainFrame }));
  page.on('stop-loading', () => tell('stop-loading'));
  page.on('gone', () => tell('crashed'));
  page.on('fullscreen', (on) => tell('fullscreen', on));
  page.on('printing', (on) => tell('printing', on));
  page.on('focus', () => tell('focus'));
  page.on('found', (any) => tell('found', any));
  page.on('destroyed', () => tell('closed'));
  const element = questions(page, (id, name, args) => owner.send(GUEST_PORT, 'command', token, [id, name, ...args]), {
    attached: () => tell('attached', page.id),
    remembered: () => tell('past'),
    touched: () => tell('touched'),
  });
  const draw: Draw = async (how) => (await element.ask('draw', how)) as string | null;
  page.element = { ...element, draw: owner.kind === 'chrome' ? draw : null };
}

function questions(
  page: Page,
  order: (id: number, name: string, args: unknown[]) => void,
  news: Pick<GuestElement, 'attached' | 'remembered' | 'touched'>,
): Omit<GuestElement, 'draw'> {
  const asked = new Map<number, PromiseWithResolvers<unknown>>();
  let last = 0;
  page.disposables.defer(() => {
    for (const { reject } of asked.values()) reject(new PageGone('The page is gone.'));
  });
  return {
    ...news,
    tell: (name, ...args) => order(0, name, args),
    ask(name, ...args) {
      const answer = Promise.withResolvers<unknown>();
      if (page.destroyed) answer.reject(new PageGone('The page is gone.'));
      else {
        asked.set(++last, answer);
        order(last, name, args);
      }
      return answer.promise;
    },
    answered(id, value) {
      asked.get(id)?.resolve(value);
      asked.delete(id);
    },
  };
}
