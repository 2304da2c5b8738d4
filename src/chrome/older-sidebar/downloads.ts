/** The list of downloads. The host opens it, and a click anywhere else closes it. */
import type { SidebarDownload } from '../../shared/older-chrome-api.ts';
import { hear, tell } from './bridge.ts';
import { glyph, iconButton, keyed, make, type View } from './elements.ts';

const MB = 1048576;

export function makeDownloads(): HTMLElement {
  const list = make('div', { className: 'scrolls' });
  const rows = keyed(list, ({ id }: SidebarDownload) => id, makeDownload);
  const empty = make('p', { className: 'empty' }, 'No downloads yet');
  const act = (actionId: string) => () => tell('downloadAction', '', actionId);
  const button = (text: string, actionId: string) =>
    make('button', { type: 'button', className: 'button', onclick: act(actionId) }, text);
  const element = make(
    'section',
    { className: 'downloads', hidden: true },
    make('header', {}, make('h2', {}, 'Downloads'), button('Clear', 'clear')),
    empty,
    list,
    make('footer', {}, button('~/Downloads', 'openFolder')),
  );
  hear('onDownloads', (downloads) => {
    empty.hidden = downloads.length > 0;
    rows.show(downloads);
  });
  hear('onOpenDownloads', () => {
    element.hidden = false;
  });
  addEventListener('click', (event) => {
    if (!event.composedPath().includes(element)) element.hidden = true;
  });
  return element;
}

function makeDownload({ id }: SidebarDownload): View<SidebarDownload> {
  const [sign, name, note] = [make('span'), make('span', { className: 'cut' }), make('span', { className: 'note' })];
  const progress = make('progress', { max: 100 });
  const act = (actionId: string) => () => tell('downloadAction', id, actionId);
  const done = make(
    'span',
    { className: 'acts' },
    iconButton('Open', 'open', act('open')),
    iconButton('Show in folder', 'folder', act('showInFolder')),
  );
  return {
    element: make('div', { className: 'download' }, sign, make('span', {}, name, progress, note), done),
    show({ name: file, state, pct = 0, received, total }) {
      const isDone = state !== 'progressing' && state !== 'failed';
      name.textContent = file;
      sign.replaceChildren(glyph(isDone ? 'check' : 'file'));
      progress.hidden = state !== 'progressing';
      progress.value = pct;
      done.hidden = !isDone;
      note.textContent =
        state === 'progressing' ? `${pct}%` : isDone ? `${((total || received) / MB).toFixed(1)} MB` : 'failed';
    },
  };
}
