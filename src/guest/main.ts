/**
 * Runs in every frame of every visited page, before the page's own scripts, in a world that the page cannot reach. The
 * chrome page has it too, for its menus and for keeping keys from the engine; its shortcuts are its own business.
 */
import { startFind } from './find.ts';
import { reportInput } from './input.ts';
import { reportContextMenu } from './context-menu.ts';
import { guardWork } from './leave.ts';
import { keepOutside } from './outside.ts';
import { reportPageState, reportRefusal } from './page-state.ts';
import { styleScrollbars } from './scrollbars.ts';
import { suggestFromLists } from './suggestions.ts';

const inChromePage = location.protocol === 'isolated-app:';
reportInput({ shortcuts: !inChromePage });
reportContextMenu();
if (!inChromePage) {
  styleScrollbars();
  suggestFromLists();
  startFind();
  keepOutside();
}
if (window.top !== window) reportRefusal();
if (window.top === window && !inChromePage) {
  reportPageState();
  guardWork();
}
