/** The apps as tiles of the grid and as icons of the rail. */
import type { SidebarApp } from '../../shared/older-chrome-api.ts';
import { badgeText, conversationTile } from '../ui/app-tile.ts';
import { anchorOf, tell } from './bridge.ts';
import { glyph, keyed, type ListOptions, label, make, showPicture, type View } from './elements.ts';
import { selectedApp, update } from './state.ts';

/**
 * Tiles are matched to apps by `appId`, so the order and the other fields of an app may change
 * without a change of key.
 */
export const appList = (list: HTMLElement, shape: 'dock-tile' | 'rail-tile', options: ListOptions) =>
  keyed(
    list,
    ({ appId }: SidebarApp) => appId,
    (app) => makeApp(app, shape),
    options,
  );

/**
 * Builds the elements once; `show` then updates them from each new record. `appId` is fixed for
 * the tile's life, so the handlers can use it directly, while title, icon and marks must come from
 * the record.
 */
function makeApp({ appId }: SidebarApp, shape: 'dock-tile' | 'rail-tile'): View<SidebarApp> {
  const [art, badge, name] = [
    make('span', { className: 'tile-art' }),
    make('span', { className: 'badge' }),
    make('span'),
  ];
  const button = make('button', {
    type: 'button',
    className: 'hit',
    onclick() {
      tell('openApp', appId);
      // Records the choice in the page's own state right away, as `tell` brings no answer to wait
      // for.
      update({ picked: appId });
    },
  });
  const icon = make('span', { className: 'tile-icon' }, art, badge);
  const element = make('div', { className: shape }, button, icon);
  element.dataset.dragId = appId;
  element.oncontextmenu = (event) => {
    // Keeps the browser's own menu from opening along with the host's.
    event.preventDefault();
    tell('contextMenu', appId);
  };
  // In the rail, `name` is never attached. `show` still writes to it, which has no visible effect
  // there.
  if (shape === 'dock-tile') {
    name.className = 'cut';
    element.append(make('span', { className: 'tile-text', ariaHidden: 'true' }, name));
  }
  return {
    element,
    show(app) {
      const title = app.title || appId || '?';
      const isSelected = selectedApp() === appId;
      // A tile has one mark at most, and the order decides: a selected app with a running task is
      // `selected`, not `busy`.
      const mark = isSelected ? 'selected' : app.task ? 'busy' : app.warm ? 'warm' : '';
      // Goes through all three classes, so that the mark of the previous state is removed.
      for (const name of ['selected', 'busy', 'warm']) element.classList.toggle(name, name === mark);
      button.ariaCurrent = isSelected ? 'page' : null;
      // A pinned app called Mail reads "Mail  ·  pinned  ·  right-click for options" in the grid,
      // and the same without the middle part in the rail.
      const pinned = shape === 'dock-tile' && app.pinned ? '  ·  pinned' : '';
      label(button, `${title}${pinned}  ·  right-click for options`);
      name.textContent = title;
      // A badge that isn't a number, or is zero or negative, counts as 0 and hides the badge.
      const count = typeof app.badge === 'number' && app.badge > 0 ? app.badge : 0;
      badge.hidden = count === 0;
      badge.textContent = badgeText(count);
      showPicture(art, app.icon, () => {
        const { color, letter } = conversationTile(appId, title);
        const sign = make('span', { className: 'tile-letter' });
        sign.dataset.letter = letter;
        sign.style.background = color;
        return sign;
      });
    },
  };
}

export function addSite(shape: 'dock-tile' | 'rail-tile'): HTMLElement {
  // `element` is declared further down. That works because `open` runs on a click, when it has its
  // value.
  const open = () => tell('showPopup', 'sites', anchorOf(element));
  const button = label(make('button', { type: 'button', className: 'hit', onclick: open }), 'Add a site');
  const element = make(
    'div',
    { className: `${shape} add` },
    button,
    make('span', { className: 'tile-icon' }, glyph('plus')),
  );
  if (shape === 'dock-tile') element.append(make('span', { className: 'tile-text', ariaHidden: 'true' }, 'Add site'));
  return element;
}
