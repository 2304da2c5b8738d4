/**
 * "Picture in picture" in a video's own menu. Chromium 156 offers it in embedded pages and then does nothing. The menu belongs to the
 * engine, so no script of a page can find it; only the engine's developer tools provide it.
 */
import { FILM_POINTED_AT } from '../../shared/page-questions.ts';
import type { PageChannels } from './channels.ts';
import type { Fields } from './connection.ts';
import type { FrameRecord } from './frames.ts';
import type { Page } from './page.ts';
import type { ScriptText } from './page-scripts.ts';

const BUTTON = '-internal-media-controls-picture-in-picture-button';

export function serveFilmMenus(channels: PageChannels, scriptText: ScriptText): void {
  channels.listen(FILM_POINTED_AT, 'guest', ({ contents, frame }, film) => {
    const number = Number(film);
    void answer(contents as Page, (frame as FrameRecord).id, number, scriptText('film-menu', number)).catch(() => {}); // the page has navigated
  });
}

async function answer(page: Page, frameId: string, film: number, script: string): Promise<void> {
  const world = page.ourWorldIn(frameId);
  if (!world) return;
  const { send, contextId } = world;
  const { result } = await send('Runtime.evaluate', { contextId, expression: `quibFilms.get(${film})` });
  const { node } = await send('DOM.describeNode', { objectId: result.objectId, depth: -1, pierce: true });
  const button = buttonIn(node);
  if (!button) return;
  const { object } = await send('DOM.resolveNode', {
    backendNodeId: button.backendNodeId,
    executionContextId: contextId,
  });
  const functionDeclaration = `function () { globalThis.quibFilmButton = this; ${script}; }`;
  await send('Runtime.callFunctionOn', { objectId: object.objectId, functionDeclaration });
}

function buttonIn(node: Fields): Fields | null {
  if (node.attributes?.includes(BUTTON)) return node;
  for (const inner of [...(node.shadowRoots ?? []), ...(node.children ?? [])]) {
    const found = buttonIn(inner);
    if (found) return found;
  }
  return null;
}
