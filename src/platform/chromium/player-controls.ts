/**
 * A player's built-in controls. They keep keys to themselves, so that no shortcut would work after a click there, and Chromium 156 offers
 * "Picture in picture" in embedded pages and then does nothing. They belong to the engine, so no script of a page can find them; only the
 * engine's developer tools provide them.
 */
import { PLAYER_APPROACHED } from '../../shared/page-questions.ts';
import type { PageChannels } from './channels.ts';
import type { FrameRecord } from './frames.ts';
import type { Page } from './page.ts';
import type { ScriptText } from './page-scripts.ts';

export function servePlayerControls(channels: PageChannels, scriptText: ScriptText): void {
  channels.listen(PLAYER_APPROACHED, 'guest', ({ contents, frame }, player) => {
    const number = Number(player);
    void answer(contents as Page, (frame as FrameRecord).id, number, scriptText('player-controls', number)).catch(
      () => {}, // the page has navigated
    );
  });
}

async function answer(page: Page, frameId: string, player: number, script: string): Promise<void> {
  const world = page.ourWorldIn(frameId);
  if (!world) return;
  const { send, contextId } = world;
  const { result } = await send('Runtime.evaluate', { contextId, expression: `quibApproached.get(${player})` });
  const { node } = await send('DOM.describeNode', { objectId: result.objectId, pierce: true });
  const controls = node.shadowRoots?.[0];
  if (!controls) return;
  const { object } = await send('DOM.resolveNode', {
    backendNodeId: controls.backendNodeId,
    executionContextId: contextId,
  });
  const functionDeclaration = `function () { globalThis.quibControls = this; ${script}; }`;
  await send('Runtime.callFunctionOn', { objectId: object.objectId, functionDeclaration });
}
